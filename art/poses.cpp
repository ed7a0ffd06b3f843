/*
 * Works out where body, face and paws are at a moment of a loop, and lists the packs that are made
 * with these functions. A pose function starts from alive, then adds or assigns curves built with
 * swing, held, eased and blink; adding keeps the breathing underneath, assigning drops it. Nothing
 * is remembered between calls: the same time gives the same pose, which is what lets a worn thing
 * be painted apart and laid over a figure. A curve must come back at time 1 to its value at 0, or
 * the loop jumps.
 */
#include "art/poses.h"

#include <algorithm>
#include <cmath>
#include <string>
#include <utility>

#include "art/things.h"

namespace zelk::art {
namespace {

// With the time of a loop, times has to be a whole number for the end to meet the start. The phase
// counts in periods of the swing, not in shares of the loop: 0.5 turns it upside down whatever
// times is.
double swing(double time, double times, double phase = 0) {
    return std::sin((time * times + phase) * 2 * M_PI);
}

// Starts and stops without speed: 0.25 gives 0.0625 * 2.5 = 0.156. The clamp is needed because
// held passes numbers far below 0 and above 1, where the cubic would run away.
double eased(double t) {
    t = std::clamp(t, 0.0, 1.0);
    return t * t * (3 - 2 * t);
}
// From 0 to 1 between two moments, and back between two others.
double held(double time, double from, double there, double leaves, double back) {
    // Keep from < there <= leaves < back, as equal ends in a pair divide by 0. Nothing wraps round
    // the loop, so a window must lie inside 0 to 1. With 0.26, 0.31, 0.46, 0.51 at time 0.28 the
    // rise is eased(0.4) = 0.352 and the fall has not begun, so the result is 0.352.
    return eased((time - from) / (there - from)) * (1 - eased((time - leaves) / (back - leaves)));
}

// Closed for an instant; `width` is a share of the loop.
double blink(double time, double at, double width) {
    // Distance from the middle in widths. The factor 1.7 under the cap keeps the eye fully closed
    // up to 0.41 widths away; half a width away the lids are at 0.85.
    const double away = std::abs(time - at) / width;
    return away >= 1 ? 0 : std::min(1.0, 1.7 * (1 - away));
}

// When each of them, doing nothing, has closed its eyes: who sleeps keeps that picture.
constexpr double kRest = 5.0 / 6;

// Breathing, tail, ears: what goes on in all of them.
Pose alive(double time, double phase = 0) {
    // The shifted phases keep tail, ears and what is loose from turning back together with the
    // breath. All of it runs once in a loop, so any phase a caller passes still closes.
    Pose pose;
    pose.breath = swing(time, 1, phase);
    pose.tail = 7 * swing(time, 1, phase + 0.12);
    pose.ears = {1.6 * swing(time, 1, phase + 0.3), 1.6 * swing(time, 1, phase + 0.34)};
    pose.bounce = 0.35 * swing(time, 1, phase + 0.2);
    for (Hand& hand : pose.hands) hand.at.ry() -= 1.6 * pose.breath;
    return pose;
}

// Adds, so one loop can hold several glances; their windows should not overlap, or look may leave
// -1 to 1. A full glance to -0.8, -0.15 also turns the face by -4, -0.45 units.
void glance(Pose& pose, double share, QPointF to) {
    pose.look += to * share;
    pose.face += QPointF(to.x() * 5, to.y() * 3) * share;
}

// Zelk himself.

Pose zelk_idle(double time, double) {
    Pose pose = alive(time);
    pose.lids = std::max(blink(time, 0.16, 0.045), blink(time, kRest, 0.045));
    glance(pose, held(time, 0.26, 0.31, 0.46, 0.51), {-0.8, -0.15});
    glance(pose, held(time, 0.53, 0.58, 0.68, 0.73), {0.75, 0.1});
    pose.ears[0] += 11 * held(time, 0.30, 0.33, 0.34, 0.38) + 8 * held(time, 0.38, 0.40, 0.41, 0.44);
    return pose;
}

// A hop with both arms up.
Pose zelk_happy(double time, double) {
    Pose pose = alive(time);
    const double down = held(time, 0.04, 0.17, 0.20, 0.27), land = held(time, 0.56, 0.62, 0.65, 0.80);
    // The share of the flight that is past, from 0.22 to 0.58. 4 * air * (1 - air) is a parabola
    // with 1 as its top, so the feet are 40 units up at 0.40, and the clamp leaves them on the
    // ground before and after.
    const double air = std::clamp((time - 0.22) / 0.36, 0.0, 1.0);
    pose.rise = 40 * 4 * air * (1 - air);
    pose.squash = 0.13 * down + 0.12 * land - 0.07 * held(time, 0.20, 0.28, 0.34, 0.46);
    const double arms = held(time, 0.16, 0.32, 0.60, 0.86);
    pose.joy = 1;
    pose.mouth = 0.62 + 0.38 * arms;
    pose.tail += 16 * swing(time, 3) * (0.4 + 0.6 * arms);
    const double flap = 9 * swing(time, 4);
    for (int i : {0, 1}) {
        const int side = i ? 1 : -1;
        Hand& hand = pose.hands[i];
        const QPointF rest = hand.at, up(side * (103 + flap * 0.4), -126 - flap);
        // Around the side, not through the body.
        const QPointF out(side * 106, -66);
        const double a = arms;
        // A quadratic curve, pulled towards out without touching it. Halfway, with no flap, our
        // right paw is at x = 60 / 4 + 106 / 2 + 103 / 4 = 93.75, past the body's half width of
        // 88, so the arm changes to behind beside the body and not in front of it.
        hand.at = rest * (1 - a) * (1 - a) + out * 2 * a * (1 - a) + up * a * a;
        hand.behind = a > 0.5;
        pose.ears[i] += 12 * held(time, 0.24, 0.34, 0.40, 0.56) - 9 * land;
    }
    pose.bounce = 1.1 * std::sin(time * 2 * M_PI * 2) * (1 - time) * (time > 0.2);
    return pose;
}

// One arm up, three waves, and at rest again.
Pose zelk_wave(double time, double) {
    Pose pose = alive(time);
    const double up = held(time, 0.04, 0.20, 0.80, 0.97);
    // Three whole waves between 0.2 and 0.8. The sine itself goes on outside them; the window
    // makes sway 0 there and lets the waves in and out softly.
    const double sway = std::sin((time - 0.2) / 0.6 * 3 * 2 * M_PI) * held(time, 0.18, 0.26, 0.74, 0.82);
    Hand& hand = pose.hands[1];
    const QPointF rest = hand.at, out(112, -62), high(108 + 15 * sway, -136 + 5 * std::abs(sway));
    hand.at = rest * (1 - up) * (1 - up) + out * 2 * up * (1 - up) + high * up * up;
    hand.behind = up > 0.42;
    hand.turn = 14 * sway;
    pose.lean = -3.4 * up + 0.8 * sway;
    pose.face = QPointF(3 * up, -2 * up);
    pose.look = QPointF(0.1 * up, -0.1 * up);
    pose.mouth = 0.72 * held(time, 0.08, 0.2, 0.78, 0.92);
    pose.brow = 0;
    pose.lids = blink(time, 0.1, 0.035);
    pose.joy = time > 0.42 && time < 0.72 ? 1 : 0;
    pose.ears[0] += 6 * up;
    pose.ears[1] += 5 * up + 2 * sway;
    pose.tail += 9 * swing(time, 3) * up;
    return pose;
}

// The crew, each in its own way.

Pose scout_idle(double time, double) {  // looks far to both sides
    Pose pose = alive(time, 0.1);
    // The blink at 0.46 lasts from 0.40 to 0.52 and so covers the change from one side to the
    // other. The lean repeats both windows and has to move with them.
    glance(pose, held(time, 0.05, 0.14, 0.36, 0.44), {-1, -0.25});
    glance(pose, held(time, 0.48, 0.58, 0.80, 0.90), {1, -0.25});
    pose.brow = 0.8 * std::max(held(time, 0.1, 0.18, 0.34, 0.42), held(time, 0.54, 0.62, 0.78, 0.88));
    pose.lids = std::max(blink(time, 0.46, 0.06), blink(time, kRest, 0.06));
    pose.lean = 1.6 * (held(time, 0.48, 0.58, 0.80, 0.90) - held(time, 0.05, 0.14, 0.36, 0.44));
    pose.ears[0] += 8 * held(time, 0.16, 0.2, 0.26, 0.32);
    pose.ears[1] += 8 * held(time, 0.62, 0.66, 0.72, 0.78);
    return pose;
}

Pose maker_idle(double time, double) {  // to the music
    Pose pose = alive(time, 0.4);
    // The absolute value folds two swings into four beats, at 0.125, 0.375, 0.625 and 0.875. Body
    // and face dip on them, while the head goes once from side to side in two beats.
    const double beat = std::abs(swing(time, 2));
    pose.squash = 0.022 * beat;
    pose.face = QPointF(4 * swing(time, 2), 3 * beat);
    pose.lean = 2.2 * swing(time, 2);
    pose.joy = held(time, 0.30, 0.31, 0.74, 0.75) > 0.5 ? 1 : 0;
    pose.lids = std::max(blink(time, 0.27, 0.06), blink(time, kRest, 0.06));
    pose.tail += 6 * swing(time, 2);
    for (int i : {0, 1}) pose.hands[i].at.ry() += (i ? 3 : -3) * swing(time, 2);
    return pose;
}

Pose critic_idle(double time, double) {  // not yet convinced
    Pose pose = alive(time, 0.6);
    // One curve drives face, look, lids, brow, lean and paw, so a change of its moments keeps them
    // together.
    const double doubts = held(time, 0.30, 0.40, 0.72, 0.82);
    pose.face = QPointF(-3 * doubts, -1.5 * doubts);
    pose.look = QPointF(0.55 * doubts, 0.1);
    pose.lids = std::max({0.26 * doubts, blink(time, 0.14, 0.06), blink(time, kRest, 0.06)});
    pose.brow = 0.9 * doubts;
    pose.lean = -1.8 * doubts;
    // A paw at the chin.
    pose.hands[1].at = pose.hands[1].at * (1 - doubts) + QPointF(25, -50) * doubts;
    return pose;
}

Pose tester_idle(double time, double) {  // full of current
    Pose pose = alive(time, 0.2);
    pose.bounce = 0.75 * swing(time, 3) * (0.45 + 0.55 * held(time, 0.1, 0.3, 0.6, 0.95));
    const double hop = held(time, 0.40, 0.46, 0.47, 0.53);
    pose.rise = 9 * hop;
    pose.squash = 0.05 * held(time, 0.33, 0.38, 0.40, 0.43) + 0.05 * held(time, 0.52, 0.55, 0.56, 0.64);
    pose.mouth = 0.6 * held(time, 0.36, 0.42, 0.62, 0.70);
    glance(pose, held(time, 0.72, 0.78, 0.90, 0.96), {0.5, -0.9});
    pose.lids = std::max(blink(time, 0.2, 0.06), blink(time, kRest, 0.06));
    return pose;
}

Pose writer_idle(double time, double) {  // dreams, and has it
    Pose pose = alive(time, 0.75);
    const double dreams = held(time, 0.12, 0.24, 0.58, 0.66);
    glance(pose, dreams, {-0.65, -1});
    pose.lean = -2.4 * dreams + 1.0 * held(time, 0.66, 0.72, 0.86, 0.96);
    pose.joy = time > 0.69 && time < 0.79 ? 1 : 0;
    pose.mouth = 0.55 * held(time, 0.66, 0.72, 0.86, 0.94);
    // The blink at 0.67 keeps the lids closed from about 0.645 to 0.695, over the end of the way
    // back from above and the switch to arcs at 0.69.
    pose.lids =
        std::max(std::max(blink(time, 0.08, 0.06), blink(time, 0.67, 0.06)), blink(time, kRest, 0.06));
    pose.tail += 7 * swing(time, 2) * held(time, 0.62, 0.7, 0.85, 0.95);
    return pose;
}

Pose keeper_idle(double time, double) {  // all is well
    Pose pose = alive(time, 0.5);
    const double nod = held(time, 0.36, 0.44, 0.46, 0.54) + held(time, 0.54, 0.62, 0.64, 0.72);
    pose.face = QPointF(0, 5 * nod);
    pose.look = QPointF(0, 0.2 * nod);
    pose.lids = std::max({0.85 * nod > 0.6 ? 0.55 : 0.0, blink(time, 0.12, 0.06), blink(time, kRest, 0.06)});
    pose.ears[0] += 7 * held(time, 0.86, 0.9, 0.91, 0.97);
    return pose;
}

// At work: quicker, with the eyes on it.

Pose maker_work(double time, double) {
    Pose pose = alive(time, 0.3);
    pose.squash = 0.012 * std::abs(swing(time, 3));
    pose.look = QPointF(0.55 * swing(time, 1), 0.95);
    pose.face = QPointF(2.4 * swing(time, 1), 1 + 1.2 * std::abs(swing(time, 3)));
    pose.brow = -0.7;
    pose.lids = std::max(0.1, blink(time, 0.55, 0.07));
    for (int i : {0, 1}) {
        const int side = i ? 1 : -1;
        // Half a period apart, the paws strike in turn: max cuts off the lower half of the sine,
        // so one rests at -30 while the other lifts by up to 7.
        pose.hands[i].at = QPointF(side * 46, -30 - 7 * std::max(0.0, swing(time, 6, i * 0.5)));
    }
    return pose;
}

Pose writer_work(double time, double) {
    Pose pose = alive(time, 0.1);
    // Two rows in a loop. The paw moves evenly for 0.82 of a row and glides back in the rest: time
    // 0.205 is row 0.41, halfway along, at x 26. The blink at 0.45 falls on the first way back,
    // from 0.41 to 0.50.
    const double row = std::fmod(time * 2, 1.0);
    const double along = row < 0.82 ? row / 0.82 : 1 - eased((row - 0.82) / 0.18);
    pose.hands[0].at = QPointF(-56, -36);
    pose.hands[1].at = QPointF(14 + 24 * along, -56 + 2.6 * swing(time, 6));
    pose.look = QPointF(-0.35 + 0.6 * along, 0.9);
    pose.face = QPointF(-3 + 4 * along, -1);
    pose.lean = -1.5 + 2 * along;
    pose.brow = 0.35;
    pose.lids = std::max(0.08, blink(time, 0.45, 0.07));
    return pose;
}

Pose critic_work(double time, double) {
    Pose pose = alive(time, 0.2);
    pose.hands[0].at = QPointF(-60, -24);
    // A quarter of a period between x and y sends the paw round an ellipse 8 wide and 6 high. The
    // magnifier hangs on it, so its lens circles about 37, -94, close to our right eye.
    pose.hands[1].at = QPointF(62 + 4 * swing(time, 1), -52 + 3 * swing(time, 1, 0.25));
    pose.look = QPointF(0.7 * swing(time, 1), 0.35);
    pose.face = QPointF(2.5 * swing(time, 1), 1);
    pose.lean = 1.8 * swing(time, 1, 0.1);
    pose.brow = 0.8;
    pose.lids = blink(time, 0.5, 0.07);
    return pose;
}

Pose keeper_work(double time, double) {
    Pose pose = alive(time, 0.4);
    // Which line the paw is at, with 0.24 of the loop for one; checklist uses the same step, and
    // the two must agree. At 0.41 row is 1.5, so which is 1 and ticks 0.59. The limit 2.6 is where
    // the third tick has just ended, so no fourth begins.
    const double row = std::clamp((time - 0.05) / 0.24, 0.0, 2.6);
    const double which = std::min(2.0, std::floor(row)), ticks = std::max(0.0, swing(row, 1, -0.1));
    const double away = held(time, 0.78, 0.86, 0.94, 1.0);
    pose.hands[0].at = QPointF(-58, -36);
    // One line is 11 units down. As away grows it cancels the lines and moves the paw 44 to the
    // right, off the page by 0.86, when checklist starts to turn it.
    pose.hands[1].at = QPointF(4 + 44 * away - 3 * ticks, -34 + 11 * which * (1 - away) + 4 * ticks);
    pose.look = QPointF(-0.2, 0.75);
    pose.face = QPointF(-2, ticks - 1);
    pose.mouth = 0;
    pose.joy = time > 0.78 && time < 0.97 ? 1 : 0;
    pose.lids = std::max(0.08, blink(time, 0.4, 0.06));
    return pose;
}

// What all can do, whatever their fur and whatever they wear.

Pose any_idle(double time, double) {
    // Poses for all must not depend on fur or clothes: a thing painted alone in one pack has to
    // fit a figure painted in another.
    Pose pose = alive(time, 0.15);
    pose.lids = std::max(blink(time, 0.12, 0.06), blink(time, kRest, 0.06));
    glance(pose, held(time, 0.22, 0.30, 0.44, 0.50), {0.8, -0.1});
    glance(pose, held(time, 0.52, 0.60, 0.70, 0.76), {-0.75, 0.05});
    pose.ears[1] += 9 * held(time, 0.30, 0.34, 0.36, 0.42);
    return pose;
}

Pose any_happy(double time, double) {
    Pose pose = alive(time);
    const double air = std::clamp((time - 0.24) / 0.36, 0.0, 1.0), arms = held(time, 0.14, 0.32, 0.62, 0.88);
    pose.rise = 17 * 4 * air * (1 - air);
    pose.squash = 0.09 * held(time, 0.04, 0.17, 0.2, 0.28) + 0.08 * held(time, 0.58, 0.64, 0.66, 0.82);
    pose.joy = 1;
    pose.mouth = 0.5 + 0.45 * arms;
    pose.tail += 15 * swing(time, 3);
    pose.bounce = 0.7 * swing(time, 2) * (1 - time);
    for (int i : {0, 1}) {
        const int side = i ? 1 : -1;
        Hand& hand = pose.hands[size_t(i)];
        const QPointF rest = hand.at, out(side * 106, -66), up(side * 102, -122 - 8 * swing(time, 3));
        hand.at = rest * (1 - arms) * (1 - arms) + out * 2 * arms * (1 - arms) + up * arms * arms;
        hand.behind = arms > 0.5;
        pose.ears[size_t(i)] += 10 * held(time, 0.24, 0.34, 0.42, 0.58);
    }
    return pose;
}

const Fur kZelk{QColor(0x23, 0x2A, 0x3A), QColor(64, 150, 255), true},
    kBlue{QColor(0x2F, 0x7F, 0xD8), QColor(70, 72, 150)},
    kTeal{QColor(0x1D, 0x9F, 0x8C), QColor(120, 78, 40)},
    kMint{QColor(0x9C, 0xC9, 0xB0), QColor(40, 128, 118)},
    kLime{QColor(0x9D, 0xBB, 0x35), QColor(150, 86, 40)},
    kGold{QColor(0xD9, 0xA3, 0x26), QColor(112, 72, 34)},
    kOrange{QColor(0xE0, 0x81, 0x2C), QColor(44, 150, 120)},
    kRed{QColor(0xC4, 0x2E, 0x55), QColor(120, 58, 110)},
    kPink{QColor(0xE5, 0x8D, 0xB0), QColor(96, 92, 190)},
    kViolet{QColor(0x70, 0x60, 0xCF), QColor(66, 60, 160)},
    kCocoa{QColor(0x7A, 0x4A, 0x2A), QColor(70, 142, 92)},
    kSnow{QColor(0xC9, 0xC5, 0xBF), QColor(98, 120, 190)};

constexpr int kPets = 288, kLarge = 576;  // pixels

// The crew, by the names of their roles, then every fur, and what goes over it.
std::vector<Animation> all() {
    // Frames over fps give the length: 36 at 12 last 3 seconds, 18 at 12 last 1.5. An empty worn
    // is null. Tool and pose belong together, as notebook, magnifier and checklist are placed by
    // our right paw.
    std::vector<Animation> list{
        {"zelk-idle", kZelk, {}, {}, 36, 12, kLarge, zelk_idle},
        {"zelk-happy", kZelk, {}, {}, 36, 24, kLarge, zelk_happy},
        {"zelk-wave", kZelk, {}, {}, 48, 24, kLarge, zelk_wave},
        {"zelk-idle-small", kZelk, {}, {}, 36, 12, kPets, zelk_idle},
        {"zelk-happy-small", kZelk, {}, {}, 36, 24, kPets, zelk_happy},
        {"zelk-wave-small", kZelk, {}, {}, 48, 24, kPets, zelk_wave},
        {"scout-idle", kOrange, {goggles}, {}, 24, 8, kPets, scout_idle},
        {"maker-idle", kBlue, {headphones}, {}, 24, 8, kPets, maker_idle},
        {"critic-idle", kSnow, {glasses}, {}, 24, 8, kPets, critic_idle},
        {"tester-idle", kLime, {antenna}, {}, 24, 8, kPets, tester_idle},
        {"writer-idle", kRed, {beret}, {}, 24, 8, kPets, writer_idle},
        {"keeper-idle", kViolet, {cap}, {}, 24, 8, kPets, keeper_idle},
        {"zelk-work", kZelk, {laptop}, {}, 18, 12, kPets, maker_work},
        {"scout-work", kOrange, {goggles, magnifier}, {}, 18, 12, kPets, critic_work},
        {"maker-work", kBlue, {headphones, laptop}, {}, 18, 12, kPets, maker_work},
        {"critic-work", kSnow, {glasses, magnifier}, {}, 18, 12, kPets, critic_work},
        {"tester-work", kLime, {antenna, laptop}, {}, 18, 12, kPets, maker_work},
        {"writer-work", kRed, {beret, notebook}, {}, 18, 12, kPets, writer_work},
        {"keeper-work", kViolet, {cap, checklist}, {}, 18, 12, kPets, keeper_work},
    };
    // The laptop is among the things even when something is worn, so that what it hides can be
    // left out of the picture of the worn thing.
    auto add = [&](const std::string& name, const Fur& fur, Thing worn) {
        list.push_back({name + "-idle", fur, {}, worn, 24, 8, kPets, any_idle});
        list.push_back({name + "-happy", fur, {}, worn, 18, 12, kPets, any_happy});
        list.push_back({name + "-work", fur, {laptop}, worn, 18, 12, kPets, maker_work});
    };
    const std::pair<const char*, const Fur*> furs[] = {
        {"ink", &kZelk},  {"blue", &kBlue},     {"teal", &kTeal},     {"mint", &kMint},
        {"lime", &kLime}, {"gold", &kGold},     {"orange", &kOrange}, {"red", &kRed},
        {"pink", &kPink}, {"violet", &kViolet}, {"cocoa", &kCocoa},   {"snow", &kSnow}};
    for (const auto& [name, fur] : furs) add(std::string("fur-") + name, *fur, nullptr);
    const std::pair<const char*, Thing> wardrobe[] = {{"cape", cape},
                                                      {"medal", medal},
                                                      {"bowtie", bowtie},
                                                      {"scarf", scarf},
                                                      {"shoes", shoes},
                                                      {"boots", boots},
                                                      {"glasses", glasses},
                                                      {"shades", shades},
                                                      {"monocle", monocle},
                                                      {"beanie", beanie},
                                                      {"cap", cap},
                                                      {"beret", beret},
                                                      {"crown", crown},
                                                      {"wizard", wizard},
                                                      {"tophat", tophat},
                                                      {"party", party},
                                                      {"headphones", headphones},
                                                      {"goggles", goggles},
                                                      {"antenna", antenna},
                                                      {"bow", bow},
                                                      {"flower", flower}};
    for (const auto& [name, thing] : wardrobe) add(name, kZelk, thing);
    return list;
}

}  // namespace

const std::vector<Animation>& animations() {
    static const std::vector<Animation> list = all();
    return list;
}

}  // namespace zelk::art
