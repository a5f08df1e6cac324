// Finds the contacts of an oriented box with a triangle: first the axis along which the two overlap least,
// then the contact points for that axis.
#pragma once

#include "physics/translated/world/TriangleIntersection.h"

namespace Velmora::Exact::X86 {

// The PC program's object, laid out as in emulated memory. Its constructor (CollideBoxWithTriangle) does all
// the work.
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
    Vec3 TriNormal;  // the triangle's normal, of any length
    Vec3 BestNormal;
    // The number of the axis along which box and triangle overlap least: 0 for none, 1 for the triangle's
    // normal, 2 to 4 for the box's axes, and 5 + 3 * i + j for the cross product of the box's axis i and the
    // triangle's edge j.
    i32 BestAxis;
    i32 ExitAxis;   // the number of the axis that separates box and triangle, or -1
    F32 BestDepth;  // the overlap along BestAxis

    // Finds the best axis, and adds the contacts that belong to it.
    void FindContacts(Cpu& cpu);

    // Sets BestAxis, BestNormal and BestDepth. Returns false if an axis separates box and triangle.
    bool FindBestAxis(Cpu& cpu);

    // Adds the contacts that belong to BestAxis.
    void AddContacts(Cpu& cpu);

    // Tests the triangle's normal as an axis. Returns false if it separates box and triangle. Otherwise, if
    // the overlap along it is less than along the axes before, stores it as the best axis. The box extends
    // `reach` to both sides of its centre, and the triangle is at the position p along the axis, measured
    // from the same centre.
    bool TestNormal(F32 p, F32 reach, const Vec3& axis, i32 number);

    // Tests an axis of the box like TestNormal. p0, p1 and p2 are the positions of the triangle's corners.
    bool TestFace(F32 p0, F32 p1, F32 p2, F32 reach, const Vec3& axis, i32 number);

    // Tests the cross product of an axis of the box and an edge of the triangle like TestNormal. p0 and p1
    // are where the triangle begins and ends along the axis, in any order.
    bool TestEdge(Cpu& cpu, F32 p0, F32 p1, F32 reach, const Vec3& axis, i32 number);

  private:
    void AddTriangleFaceContacts();
    void AddBoxFaceContacts();
    void AddEdgeContact(Cpu& cpu);
    void AddContact(const Vec3& point, F32 depth);
    void StoreIfLess(F32 depth, const Vec3& normal, i32 number);
};
static_assert(sizeof(BoxTriangleCollider) == 620);

}  // namespace Velmora::Exact::X86
