/*
 * Draws every kind of shape with one pair of shaders, so that an instance is no more than a box
 * with four corners and some numbers. The vertex shader spreads the box over pixels counted from
 * the top left and hands the other attributes on unchanged. The fragment shader picks a formula by
 * the kind in a_more.x, works out how much of the pixel is covered and cuts the result with two
 * clips. Kinds share attributes: a_hole is a hole for kinds 1 and 2, but the piece of texture to
 * show for 3 and 4. Whoever fills the instances must keep to that layout.
 */
#pragma once

namespace zelk::ui {

// One program draws everything: each instance is a box of pixels, filled as its kind says. The first line,
// with the version, is added for the context at hand.
constexpr const char* kVertexShader = R"(
layout(location = 0) in vec4 a_place;    // pixels: left, top, right, bottom
layout(location = 1) in vec4 a_shape;    // the round box, or what it takes from a texture
layout(location = 2) in vec4 a_radii;    // from the top left on, clockwise
layout(location = 3) in vec4 a_hole;
layout(location = 4) in vec4 a_hole_radii;
layout(location = 5) in vec4 a_colour;   // premultiplied
layout(location = 6) in vec4 a_second;   // the other end of a gradient
layout(location = 7) in vec4 a_more;     // the kind, and three numbers that it knows
uniform vec2 u_size;
out vec2 v_at;
out vec2 v_texture;
flat out vec4 v_shape;
flat out vec4 v_radii;
flat out vec4 v_hole;
flat out vec4 v_hole_radii;
flat out vec4 v_colour;
flat out vec4 v_second;
flat out vec4 v_more;
void main() {
    vec2 corner = vec2(gl_VertexID & 1, gl_VertexID >> 1);
    v_at = mix(a_place.xy, a_place.zw, corner);
    v_texture = mix(a_hole.xy, a_hole.zw, corner);
    v_shape = a_shape;
    v_radii = a_radii;
    v_hole = a_hole;
    v_hole_radii = a_hole_radii;
    v_colour = a_colour;
    v_second = a_second;
    v_more = a_more;
    gl_Position = vec4(v_at.x / u_size.x * 2.0 - 1.0, 1.0 - v_at.y / u_size.y * 2.0, 0.0, 1.0);
}
)";

// Coverage falls from 1 to 0 across one pixel: a centre 0.5 inside the edge gives 1, on it 0.5,
// 0.5 outside 0. It scales all four channels, which suits only premultiplied colours. Kind 2 takes
// the sharp formula for deviations below 0.5, because soft() divides by the deviation. Kind 3
// needs an exponent above 0, as pow(0, 0) is undefined. Kind 5 adds noise of at most half a step
// of 255 to hide bands. Both clips count for every pixel, so one that isn't wanted must hold a box
// around the whole frame.
constexpr const char* kFragmentShader = R"(
in vec2 v_at;
in vec2 v_texture;
flat in vec4 v_shape;
flat in vec4 v_radii;
flat in vec4 v_hole;
flat in vec4 v_hole_radii;
flat in vec4 v_colour;
flat in vec4 v_second;
flat in vec4 v_more;
uniform sampler2D u_texture;
uniform vec4 u_clip[2];
uniform vec4 u_clip_radii[2];
out vec4 result;

float corner_radius(vec2 at, vec4 box, vec4 radii) {
    vec2 middle = (box.xy + box.zw) * 0.5;
    return at.y < middle.y ? (at.x < middle.x ? radii.x : radii.y) : (at.x < middle.x ? radii.w : radii.z);
}
float covered(vec2 at, vec4 box, vec4 radii) {
    float radius = corner_radius(at, box, radii);
    vec2 away = abs(at - (box.xy + box.zw) * 0.5) - (box.zw - box.xy) * 0.5 + radius;
    float distance = length(max(away, 0.0)) + min(max(away.x, away.y), 0.0) - radius;
    return clamp(0.5 - distance, 0.0, 1.0);
}
vec2 up_to(vec2 x) {  // how much of a bell curve lies below x, in deviations
    vec2 s = sign(x), a = abs(x) * 0.7071068;
    x = 1.0 + (0.278393 + (0.230389 + 0.078108 * (a * a)) * a) * a;
    x *= x;
    return 0.5 + 0.5 * (s - s / (x * x));
}
// A blurred round box: exact across, added up from a few rows down.
float soft(vec2 at, vec4 box, float radius, float deviation) {
    vec2 half_size = (box.zw - box.xy) * 0.5;
    at -= (box.xy + box.zw) * 0.5;
    float low = at.y - half_size.y, high = at.y + half_size.y;
    float from = clamp(-3.0 * deviation, low, high), to = clamp(3.0 * deviation, low, high);
    float step = (to - from) / 8.0, value = 0.0;
    for (int i = 0; i < 8; i++) {
        float y = from + step * (float(i) + 0.5);
        float in_corner = min(half_size.y - radius - abs(at.y - y), 0.0);
        float reach = half_size.x - radius + sqrt(max(0.0, radius * radius - in_corner * in_corner));
        vec2 part = up_to((at.x + vec2(-reach, reach)) / deviation);
        value += (part.y - part.x) * exp(-0.5 * y * y / (deviation * deviation)) * step;
    }
    return value / (deviation * 2.5066283);
}
void main() {
    int kind = int(v_more.x);
    vec4 colour = v_colour;
    if (kind == 0) colour *= covered(v_at, v_shape, v_radii);
    if (kind == 1) colour *= covered(v_at, v_shape, v_radii) * (1.0 - covered(v_at, v_hole, v_hole_radii));
    if (kind == 2) {
        float share = v_more.z < 0.5 ? covered(v_at, v_shape, v_radii) : soft(v_at, v_shape, v_more.y, v_more.z);
        colour *= share * (1.0 - covered(v_at, v_hole, v_hole_radii));
    }
    if (kind == 3) colour *= pow(texture(u_texture, v_texture).a, v_more.y);
    if (kind == 4) colour = texture(u_texture, v_texture) * v_colour.a * covered(v_at, v_shape, v_radii);
    if (kind == 5) {
        float way = clamp(v_more.y + v_more.z * v_at.x + v_more.w * v_at.y, 0.0, 1.0);
        float noise = fract(52.9829189 * fract(dot(v_at, vec2(0.06711056, 0.00583715)))) - 0.5;
        colour = (mix(v_colour, v_second, way) + noise / 255.0) * covered(v_at, v_shape, v_radii);
    }
    result = colour * covered(v_at, u_clip[0], u_clip_radii[0]) * covered(v_at, u_clip[1], u_clip_radii[1]);
}
)";

}  // namespace zelk::ui
