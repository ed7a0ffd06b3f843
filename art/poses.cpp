#include "art/poses.h"

#include <algorithm>
#include <cmath>

#include "art/things.h"

namespace zelk::art {
namespace {

double swing(double time, double times, double phase = 0) {
    return std::sin((time * times + phase) * 2 * M_PI);
}

double eased(double t) {
    t = std::clamp(t, 0.0, 1.0);
    return t * t * (3 - 2 * t);
}
// From 0 to 1 between two moments, and back between two others.
double held(double time, double from, double there, double leaves, double back) {
    return eased((time - from) / (there - from)) * (1 - eased((time - leaves) / (back - leaves)));
}

// Closed for an instant; `width` is a share of the loop.
double blink(double time, double at, double width) {
    const double away = std::abs(time - at) / width;
    return away >= 1 ? 0 : std::min(1.0, 1.7 * (1 - away));
}

// Breathing, tail, ears: what goes on in all of them.
Pose alive(double time, double phase = 0) {
    Pose pose;
    pose.breath = swing(time, 1, phase);
    pose.tail = 7 * swing(time, 1, phase + 0.12);
    pose.ears = {1.6 * swing(time, 1, phase + 0.3), 1.6 * swing(time, 1, phase + 0.34)};
    pose.bounce = 0.35 * swing(time, 1, phase + 0.2);
    for (Hand& hand : pose.hands) hand.at.ry() -= 1.6 * pose.breath;
    return pose;
}

void glance(Pose& pose, double share, QPointF to) {
    pose.look += to * share;
    pose.face += QPointF(to.x() * 5, to.y() * 3) * share;
}

// Zelk himself.

Pose zelk_idle(double time, double) {
    Pose pose = alive(time);
    pose.lids = std::max(blink(time, 0.16, 0.045), blink(time, 0.72, 0.045));
    glance(pose, held(time, 0.26, 0.31, 0.46, 0.51), {-0.8, -0.15});
    glance(pose, held(time, 0.53, 0.58, 0.68, 0.73), {0.75, 0.1});
    pose.ears[0] += 11 * held(time, 0.30, 0.33, 0.34, 0.38) + 8 * held(time, 0.38, 0.40, 0.41, 0.44);
    return pose;
}

// A hop with both arms up.
Pose zelk_happy(double time, double) {
    Pose pose = alive(time);
    const double down = held(time, 0.04, 0.17, 0.20, 0.27), land = held(time, 0.56, 0.62, 0.65, 0.80);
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
    glance(pose, held(time, 0.05, 0.14, 0.36, 0.44), {-1, -0.25});
    glance(pose, held(time, 0.48, 0.58, 0.80, 0.90), {1, -0.25});
    pose.brow = 0.8 * std::max(held(time, 0.1, 0.18, 0.34, 0.42), held(time, 0.54, 0.62, 0.78, 0.88));
    pose.lids = std::max(blink(time, 0.46, 0.06), blink(time, 0.94, 0.06));
    pose.lean = 1.6 * (held(time, 0.48, 0.58, 0.80, 0.90) - held(time, 0.05, 0.14, 0.36, 0.44));
    pose.ears[0] += 8 * held(time, 0.16, 0.2, 0.26, 0.32);
    pose.ears[1] += 8 * held(time, 0.62, 0.66, 0.72, 0.78);
    return pose;
}

Pose maker_idle(double time, double) {  // to the music
    Pose pose = alive(time, 0.4);
    const double beat = std::abs(swing(time, 2));
    pose.squash = 0.022 * beat;
    pose.face = QPointF(4 * swing(time, 2), 3 * beat);
    pose.lean = 2.2 * swing(time, 2);
    pose.joy = held(time, 0.30, 0.31, 0.74, 0.75) > 0.5 ? 1 : 0;
    pose.lids = std::max(blink(time, 0.27, 0.06), blink(time, 0.78, 0.06));
    pose.tail += 6 * swing(time, 2);
    for (int i : {0, 1}) pose.hands[i].at.ry() += (i ? 3 : -3) * swing(time, 2);
    return pose;
}

Pose critic_idle(double time, double) {  // not yet convinced
    Pose pose = alive(time, 0.6);
    const double doubts = held(time, 0.30, 0.40, 0.72, 0.82);
    pose.face = QPointF(-3 * doubts, -1.5 * doubts);
    pose.look = QPointF(0.55 * doubts, 0.1);
    pose.lids = std::max({0.26 * doubts, blink(time, 0.14, 0.06), blink(time, 0.88, 0.06)});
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
    pose.lids = std::max(blink(time, 0.2, 0.06), blink(time, 0.68, 0.06));
    return pose;
}

Pose writer_idle(double time, double) {  // dreams, and has it
    Pose pose = alive(time, 0.75);
    const double dreams = held(time, 0.12, 0.24, 0.58, 0.66);
    glance(pose, dreams, {-0.65, -1});
    pose.lean = -2.4 * dreams + 1.0 * held(time, 0.66, 0.72, 0.86, 0.96);
    pose.joy = time > 0.69 && time < 0.90 ? 1 : 0;
    pose.mouth = 0.55 * held(time, 0.66, 0.72, 0.86, 0.94);
    pose.lids = std::max(blink(time, 0.08, 0.06), blink(time, 0.67, 0.06));
    pose.tail += 7 * swing(time, 2) * held(time, 0.62, 0.7, 0.85, 0.95);
    return pose;
}

Pose keeper_idle(double time, double) {  // all is well
    Pose pose = alive(time, 0.5);
    const double nod = held(time, 0.36, 0.44, 0.46, 0.54) + held(time, 0.54, 0.62, 0.64, 0.72);
    pose.face = QPointF(0, 5 * nod);
    pose.look = QPointF(0, 0.2 * nod);
    pose.lids = std::max({0.85 * nod > 0.6 ? 0.55 : 0.0, blink(time, 0.12, 0.06), blink(time, 0.84, 0.06)});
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
        pose.hands[i].at = QPointF(side * 46, -30 - 7 * std::max(0.0, swing(time, 6, i * 0.5)));
    }
    return pose;
}

Pose writer_work(double time, double) {
    Pose pose = alive(time, 0.1);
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
    const double row = std::clamp((time - 0.05) / 0.24, 0.0, 2.6);
    const double which = std::min(2.0, std::floor(row)), ticks = std::max(0.0, swing(row, 1, -0.1));
    const double away = held(time, 0.78, 0.86, 0.94, 1.0);
    pose.hands[0].at = QPointF(-58, -36);
    pose.hands[1].at = QPointF(4 + 44 * away - 3 * ticks, -34 + 11 * which * (1 - away) + 4 * ticks);
    pose.look = QPointF(-0.2, 0.75);
    pose.face = QPointF(-2, ticks - 1);
    pose.mouth = 0;
    pose.joy = time > 0.78 && time < 0.97 ? 1 : 0;
    pose.lids = std::max(0.08, blink(time, 0.4, 0.06));
    return pose;
}

const Fur kZelk{QColor(0x23, 0x2A, 0x3A), QColor(64, 150, 255), true},
    kScout{QColor(0xE0, 0x81, 0x2C), QColor(44, 150, 120)},
    kMaker{QColor(0x2F, 0x7F, 0xD8), QColor(70, 72, 150)},
    kCritic{QColor(0xC9, 0xC5, 0xBF), QColor(98, 120, 190)},
    kTester{QColor(0x9D, 0xBB, 0x35), QColor(150, 86, 40)},
    kWriter{QColor(0xC4, 0x2E, 0x55), QColor(120, 58, 110)},
    kKeeper{QColor(0x70, 0x60, 0xCF), QColor(66, 60, 160)};

constexpr Thing kGoggles[] = {goggles}, kHeadphones[] = {headphones}, kGlasses[] = {glasses},
                kAntenna[] = {antenna}, kBeret[] = {beret}, kCap[] = {cap}, kTypes[] = {headphones, laptop},
                kWrites[] = {beret, notebook}, kStudies[] = {glasses, magnifier},
                kChecks[] = {cap, checklist};

const Animation kAnimations[] = {
    {"zelk-idle", kZelk, {}, 36, 12, 576, zelk_idle},
    {"zelk-happy", kZelk, {}, 36, 24, 576, zelk_happy},
    {"zelk-wave", kZelk, {}, 48, 24, 576, zelk_wave},
    {"scout-idle", kScout, kGoggles, 24, 8, 288, scout_idle},
    {"maker-idle", kMaker, kHeadphones, 24, 8, 288, maker_idle},
    {"critic-idle", kCritic, kGlasses, 24, 8, 288, critic_idle},
    {"tester-idle", kTester, kAntenna, 24, 8, 288, tester_idle},
    {"writer-idle", kWriter, kBeret, 24, 8, 288, writer_idle},
    {"keeper-idle", kKeeper, kCap, 24, 8, 288, keeper_idle},
    {"maker-work", kMaker, kTypes, 18, 12, 288, maker_work},
    {"writer-work", kWriter, kWrites, 18, 12, 288, writer_work},
    {"keeper-work", kKeeper, kChecks, 18, 12, 288, keeper_work},
    {"critic-work", kCritic, kStudies, 18, 12, 288, critic_work},
};

}  // namespace

std::span<const Animation> animations() { return kAnimations; }

}  // namespace zelk::art
