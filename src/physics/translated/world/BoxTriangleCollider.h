// Contacts of an oriented box with one triangle: the axis along which they overlap least, and the points
// where they touch along it.
#pragma once

#include "physics/translated/world/TriangleIntersection.h"

namespace Velmora::Exact::X86 {

// Stands in emulated memory as it is here. One construction is one test.
struct BoxTriangleCollider {
    static constexpr i32 MaxContacts = 16;

    i32 ContactCount;
    Vec3 ContactPos[MaxContacts], ContactNormal[MaxContacts];
    F32 ContactDepth[MaxContacts];
    Triangle Vert;
    F32 HalfSize[3];
    Vec3 BoxPos;
    Mat3 BoxRot;  // its columns are the box's axes
    Vec3 Edge[3];
    Vec3 TriNormal;  // not normalised
    Vec3 BestNormal;
    i32 BestAxis;  // 0 none, 1 the triangle's normal, 2 to 4 the box's axes, from 5 on one of them x an edge
    i32 ExitAxis;  // the one that separates box and triangle, or -1
    F32 BestDepth;

    void Run(Cpu& cpu);

    // False when an axis separates box and triangle.
    bool FindBestAxis(Cpu& cpu);
    void AddContacts(Cpu& cpu);

    // Along one axis: the box reaches `reach` to both sides of its centre, the triangle's corners lie at the
    // other numbers. False when that separates them.
    bool TestNormal(F32 at, F32 reach, const Vec3& axis, i32 number);
    bool TestFace(F32 at0, F32 at1, F32 at2, F32 reach, const Vec3& axis, i32 number);
    bool TestEdge(Cpu& cpu, F32 at0, F32 at1, F32 reach, const Vec3& axis, i32 number);

  private:
    void AddTriangleFaceContacts();
    void AddBoxFaceContacts();
    void AddEdgeContact(Cpu& cpu);
    void AddContact(const Vec3& point, F32 depth);
    void KeepIfLess(F32 depth, const Vec3& normal, i32 number);
};
static_assert(sizeof(BoxTriangleCollider) == 620);

}  // namespace Velmora::Exact::X86
