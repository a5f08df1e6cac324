// Shows a part of a longer list, which the player scrolls by dragging it or with the mouse wheel. It can be
// dragged a little beyond its ends, and then springs back.
//
// Content->Position.Y is 0 at the top of the list, and grows as the player scrolls down. You can set it at
// any time. The list then stops there, or at its end if that is nearer: infinity scrolls to the end.
#pragma once

#include <optional>
#include <vector>

#include "platform/canvas/Canvas.h"
#include "platform/device/Input.h"

namespace Velmora::Platform {

class ScrollView : public UiRect {
  public:
    ScrollView() { ClipsChildren = true; }

    Ref<UiRect> Content;    // the list; the y of its anchors and its pivot must be 1, the upper edge
    float Sensitivity = 1;  // how many units one step of the mouse wheel scrolls

    void Update() override;
    void Arrange() override { NoticeJump(); }  // the position may have been set after Update

  private:
    friend class EventSystem;
    // Scrolls down by this distance, or up if it is negative. Returns how far the list has really moved.
    float Scroll(float units);
    // Moves the content up. All movements of the list itself use this function, so that NoticeJump can tell
    // them from those of others.
    void Move(float units);
    // If somebody else has set the position of the content, stops the list there.
    void NoticeJump();
    // Stops the list because a finger touches it. If the player could see it move, the finger holds the list
    // from now on. Returns true if this or another finger holds it.
    bool Stop();
    // Reports what a finger that holds the list has done in this frame.
    void Drag(const Input::Touch& touch);
    // Scrolls as far as the fingers have moved in this frame, and measures the speed. If several fingers hold
    // the list, it follows the one that has moved the furthest. Does nothing after the first call in a frame.
    void FollowFingers();
    float End() const;  // the position of the content at the end of the list
    // How far the content is beyond its end: negative at the top, positive at the bottom, otherwise 0.
    float Overshoot() const;

    struct Movement {
        float Seconds, Units;
    };
    std::optional<Movement> _drag;     // what FollowFingers has to follow in this frame
    std::vector<Movement> _movements;  // of the last 0.1 s in which a finger held the list
    float _position = 0;               // of the content, after the last call of Move
    float _speed = 0;                  // units per second
    bool _isHeld = false;              // whether a finger holds the list
};

}  // namespace Velmora::Platform
