// Tone, colour and detail through masks, and the tools for portraits.
#include "example.h"

namespace pixora::host {
namespace {

// A lighter, crisper ground under a darker sky.
void LocalTone(Editor& e) {
    const MaskRef sky = SendGradient(e, {.5, .4}, .2, 90), ground = SendGradient(e, {.5, .7}, .1, 270);
    AddMask(e.task.toneMaskSetting, sky, {.nBrightness = e.Slider(-45), .nContrast = e.Slider(20)});
    AddMask(e.task.toneMaskSetting, ground, {.nBrightness = e.Slider(40), .nContrast = e.Slider(35)});
    e.Push(TASK_TONE_MASK);
}

// The glow of dawn low in the sky.
void LocalWhiteBalance(Editor& e) {
    const MaskRef sky = SendGradient(e, {.5, .6}, .2, 270);
    AddMask(e.task.whiteBalanceMaskSetting, sky,
            {{.nTemperature = e.Slider(30000, 5000), .nTint = e.Slider(70)}});
    e.Push(TASK_WHITE_BALANCE_MASK);
}

// The whole picture loses its colour, and where the second mask overlaps, the cup gets it back.
void LocalSaturation(Editor& e) {
    const MaskRef all = SendBrush(e, {}, true), cup = SendEllipse(e, {.48, .52}, .35, .32, 15);
    AddMask(e.task.saturationMaskSetting, all, {e.Slider(-75)});
    AddMask(e.task.saturationMaskSetting, cup, {e.Slider(90)});
    e.Push(TASK_SATURATION_MASK);
}

// The folds of the suit stand out, and the face gets softer.
void LocalClarity(Editor& e) {
    const MaskRef suit = SendPainted(e, [](Place p) { return p.y > .47 && p.x < .72; }, 30);
    const MaskRef face = SendEllipse(e, {.44, .24}, .11, .14);
    AddMask(e.task.clarityMaskSetting, suit, {e.Slider(100)});
    AddMask(e.task.clarityMaskSetting, face, {e.Slider(-50)});
    e.Push(TASK_CLARITY_MASK);
}

// A sharp cup on a soft table.
void LocalSharpness(Editor& e) {
    const MaskRef cup = SendBrush(e, {{{.13, .18}, {{.48, .3}, {.52, .55}}}});
    const MaskRef table = SendEllipse(e, {.48, .5}, .36, .34, 30, 0, true);
    AddMask(e.task.sharpnessMaskSetting, cup, {.nAmount = e.Slider(100), .fRadius = e.Slider(9.0f, 3)});
    AddMask(e.task.sharpnessMaskSetting, table, {.nAmount = e.Slider(-100)});
    e.Push(TASK_SHARPNESS_MASK);
}

// Light on the helmet, shade on the flag.
void DodgeBurn(Editor& e) {
    const BrushTip soft{.innerRadius = .05, .outerRadius = .12, .flow = 70};
    const MaskRef light = SendBrush(e, {{soft, {{.72, .8}, {.88, .84}}}});
    const MaskRef shade = SendBrush(e, {{soft, {{.08, .02}, {.06, .42}}}});
    e.task.dodgeBurnSetting = {.dodge = {.dExposure = e.Slider(4.0), .mask = light},
                               .burn = {.dExposure = e.Slider(-4.0), .mask = shade}};
    e.Push(TASK_DODGE_BURN);
}

// Places and lengths in pixels of the portrait.
constexpr double kPixel = 1.0 / 512;
constexpr Place At(int x, int y) {
    return {x * kPixel, y * kPixel};
}

void WhitenTeeth(Editor& e) {
    const MaskRef teeth =
        SendBrush(e, {{{3 * kPixel, 4 * kPixel}, {At(211, 144), At(222, 147), At(236, 145)}}});
    e.task.toothSetting = {.nAmount = e.Slider(35), .nThreshold = e.Slider(25000, 15000), .mask = teeth};
    e.Push(TASK_TOOTH_WHITENING);
}

// Cheeks, nose, chin and forehead, clear of eyes and lips.
void SmoothSkin(Editor& e) {
    const BrushTip tip{11 * kPixel, 15 * kPixel};
    const MaskRef skin =
        SendBrush(e, {{tip, {At(194, 130), At(200, 122), At(224, 118), At(248, 122), At(256, 134)}},
                      {tip, {At(222, 168)}},
                      {tip, {At(225, 86)}}});
    e.task.skinSmoothSetting = {.nAmount = e.Slider(70), .nLevel = e.Slider(20), .mask = skin};
    e.Push(TASK_SKIN_SMOOTH);
}

constexpr Place kDropper = At(250, 127);  // on a cheek

SkinToneSetting PickSkin(Editor& e) {
    return {.OriColor = {42900, 36400, 28400},
            .DstColor = {30000, 21000, 13000},
            .fRange = e.Slider(35.0f),
            .nDropperX = e.X(kDropper.x),
            .nDropperY = e.Y(kDropper.y)};
}

// A tan. The backdrop has nearly the colour of the skin, and a stroke takes it out.
void SkinTone(Editor& e) {
    const BrushTip eraser{.innerRadius = .06, .outerRadius = .08, .erases = true};
    const MaskRef strokes =
        SendBrush(e, {{eraser, {{.24, .02}, {.24, .36}}}, {eraser, {{.67, .02}, {.67, .4}}}});
    e.task.skinToneSetting = PickSkin(e);
    e.task.skinToneSetting.fAmount = e.Slider(50.0f);
    e.task.skinToneSetting.mask = strokes;
    e.Push(TASK_SKIN_TONE);
}

// The skin comes in alpha, for the host to lay over the picture.
void ShowSkin(Editor& e) {
    SkinToneSetting& skin = e.task.skinToneSetting = PickSkin(e);
    skin.nShowMask = 1;
    e.Push(TASK_SKIN_TONE);

    Picture pixel{.width = 1, .height = 1};
    pixel.Allocate();
    e.RenderInto(pixel, {e.BufferX(kDropper.x), e.BufferY(kDropper.y), 1, 1});
    e.Answer("mask at the dropper", pixel.Row(0)[3]);
}

const Examples kExamples{
    {"local_tone", LocalTone, kLandscape},
    {"local_white_balance", LocalWhiteBalance, kLandscape},
    {"local_saturation", LocalSaturation, kStill},
    {"local_clarity", LocalClarity, kPortrait},
    {"local_sharpness", LocalSharpness, kStill},
    {"dodge_burn", DodgeBurn, kPortrait},
    {"whiten_teeth", WhitenTeeth, kFace},
    {"smooth_skin", SmoothSkin, kFace},
    {"skin_tone", SkinTone, kPortrait, EFFECT_VERSION_6},
    {"show_skin", ShowSkin, kPortrait, EFFECT_VERSION_6},
};

}  // namespace
}  // namespace pixora::host
