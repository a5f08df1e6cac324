// Decides by how much time the clocks of the game advance in each frame.
#pragma once

namespace Velmora::Platform {

// With vertical sync, the display shows frames at even intervals. But the app begins them at uneven times,
// because the work for a frame takes longer or shorter. If the clocks followed these times, everything on the
// display would move unevenly.
class FrameTimes {
  public:
    // Sets the time between two refreshes of the display in seconds. 0, as at first, means that it is
    // unknown, or that frames do not wait for the display.
    void SetRefreshTime(double seconds);
    // Returns the time by which the clocks advance. `measured` is the time between the starts of the last
    // frame and this one. If it is close to a whole number of refreshes, the result is almost exactly that
    // number, otherwise the measured time. The clocks stay within a quarter of a refresh of real time.
    double Next(double measured);

  private:
    double _refreshTime = 0;
    double _averageRefresh = 0;  // the measured time between two refreshes, on average over about 50 frames
    double _lag = 0;             // the time by which the clocks are behind real time; it can be negative
};

}  // namespace Velmora::Platform
