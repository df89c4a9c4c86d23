/*
 * Turns a user's name=value arguments into task values, and a crop into the form the engine takes.
 * ReadEdits sets defaults and hands each argument to ReadEdit, which finds the name in kSliders,
 * checks the number and writes it through the row's setter. The setter and its number are also
 * kept in edits.sliders, so that SetNamedSliders can write them again over values proposed later.
 * PlaceCrop needs the photo's size, so it is a separate step after reading. Bad input ends in a
 * std::runtime_error whose text says what was wanted.
 */
#include "edits.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <iomanip>
#include <numbers>
#include <sstream>
#include <stdexcept>
#include <string>
#include <utility>

namespace {

using namespace pixora;

struct Slider {
    const char* name;
    const char* meaning;  // of a higher value
    int lowest;
    int highest;
    bool hasFractions;
    // TASK_NONE pushes nothing: angle only fills a field of the crop, which is no member of the
    // task set.
    TaskID task;                                    // pushed when the user names the slider
    void (*set)(TrTaskInfo& values, double value);  // null: a switch, and 0 takes the task out
    int neutral = 0;
};

// Neutral point of the temperature slider, and in ReadEdits both the white point and the target,
// so that the two start out equal.
constexpr int kDaylight = 5000;  // kelvin; a raw photo would know its own

// ListEdits prints the rows in this order. A setter may turn or scale the user's number so that a
// higher one does what the meaning says: highlights=30 stores a recovery of -30, and hue=90 stores
// 0.5. The lambdas must capture nothing, or they would not convert to the plain function pointer.
constexpr Slider kSliders[] = {
    // Tone
    {"exposure", "brighter, in stops", -5, 5, true, TASK_TONE,
     [](auto& t, double v) { t.toneSetting.dExposure = v; }},
    {"whites", "brighter whites", -100, 100, false, TASK_TONE,
     [](auto& t, double v) { t.toneSetting.nWhitePoint = v; }},
    {"blacks", "deeper blacks", -100, 100, false, TASK_TONE,
     [](auto& t, double v) { t.toneSetting.nBlackPoint = v; }},
    {"brightness", "brighter midtones", -100, 100, false, TASK_TONE,
     [](auto& t, double v) { t.toneSetting.nBrightness = v; }},
    {"contrast", "more contrast", -100, 100, false, TASK_TONE,
     [](auto& t, double v) { t.toneSetting.nContrast = v; }},

    // Light
    {"shadows", "lighter shadows", -100, 100, false, TASK_TONE,
     [](auto& t, double v) { t.toneSetting.nFillLight = v; }},
    {"highlights", "brighter highlights", -100, 100, false, TASK_TONE,
     [](auto& t, double v) { t.toneSetting.nRecovery = -v; }},
    {"clarity", "crisper midtones", -100, 100, false, TASK_CLARITY,
     [](auto& t, double v) { t.claritySetting.nClarity = v; }},
    {"hdr", "evens out light", 0, 100, false, TASK_HDR,
     [](auto& t, double v) { t.hdrSetting.nHdrParam1 = v, t.hdrSetting.nHdrParam2 = 40; }},
    {"hdr_detail", "brings out texture", 0, 5, true, TASK_HDR,
     [](auto& t, double v) { t.hdrSetting.fHdrParam4 = v, t.hdrSetting.nHdrParam5 = 10; }, 1},

    // Colour
    {"temperature", "warmer, in kelvin", 2000, 50000, false, TASK_WHITE_BALANCE,
     [](auto& t, double v) { t.whiteBalanceSetting.nTemperature = v; }, kDaylight},
    {"tint", "more magenta", -300, 300, false, TASK_WHITE_BALANCE,
     [](auto& t, double v) { t.whiteBalanceSetting.nTint = v; }},
    {"saturation", "stronger colours", -100, 100, false, TASK_SATURATION,
     [](auto& t, double v) { t.saturationSetting.nSaturation = v; }},
    {"master_saturation", "stronger colours, gently", -100, 100, false, TASK_HSL_COLOR,
     [](auto& t, double v) { t.hslColorSetting.nMasterSaturation = v; }},
    {"hue", "turns colours, degrees", -180, 180, true, TASK_HUE_SHIFT,
     [](auto& t, double v) { t.hueShiftSetting.fHueShift = v / 180; }},
    {"mono", "1: black and white", 0, 1, false, TASK_BLACK_WHITE, nullptr},

    // Detail
    {"denoise", "smooths away grain", 0, 100, false, TASK_NOISE,
     [](auto& t, double v) { t.noiseSetting.nLAmount = v; }},
    {"denoise_colour", "removes colour blotches", 0, 100, false, TASK_NOISE,
     [](auto& t, double v) { t.noiseSetting.nCAmount = v; }},
    {"sharpness", "sharpens the edges", 0, 100, false, TASK_SHARPNESS,
     [](auto& t, double v) {
         // Replaces the whole setting, so a field not named here falls back to its default. The
         // braces forbid narrowing, hence int(v), which loses nothing because ReadNumber lets only
         // whole numbers through for this row.
         t.sharpnessSetting = {.nAmount = int(v), .fRadius = 5, .fInfoRadius = 8, .nDetail = 10};
     }},

    // Optics
    {"distortion", "shrinks the middle", -100, 100, false, TASK_LENS_CORRECT,
     [](auto& t, double v) { t.lensCorrectSetting.nDistortion = v; }},
    {"vertical", "narrows the top", -100, 100, false, TASK_LENS_CORRECT,
     [](auto& t, double v) { t.lensCorrectSetting.nVertical = v; }},
    {"horizontal", "narrows the right", -100, 100, false, TASK_LENS_CORRECT,
     [](auto& t, double v) { t.lensCorrectSetting.nHorizontal = v; }},
    {"fringe_red", "moves red outwards", -100, 100, false, TASK_LENS_CORRECT,
     [](auto& t, double v) { t.lensCorrectSetting.nChromaticRed = v; }},
    {"fringe_blue", "moves blue inwards", -100, 100, false, TASK_LENS_CORRECT,
     [](auto& t, double v) { t.lensCorrectSetting.nChromaticBlue = v; }},
    {"vignette", "brighter corners", -100, 100, false, TASK_POST_VIGNETTE,
     [](auto& t, double v) { t.vignetteSetting = {.nAmount = int(v), .nMidpoint = 50}; }},
    {"grain", "adds film grain", 0, 100, false, TASK_GRAIN,
     [](auto& t, double v) { t.grainSetting.dAmount = v; }},

    // Geometry
    {"angle", "turns clockwise, degrees", -180, 180, true, TASK_NONE,
     [](auto& t, double v) { t.cropRotateSetting.fAngle = v; }},
};

constexpr char kCropForm[] = "left,top,width,height in pixels";
// Stands outside kSliders because its number goes to edits.device and not into the task values. As
// a Slider it still gets the checks and the error text of ReadNumber.
constexpr Slider kDevice{"opencl", "the device that works", 0, 99, false};

// Shared by the help and the error texts, so both name the same limits: "a whole number from -100
// to 100".
std::string Range(const Slider& slider) {
    return std::string(slider.hasFractions ? "a" : "a whole") + " number from " +
           std::to_string(slider.lowest) + " to " + std::to_string(slider.highest);
}

double ReadNumber(const Slider& slider, const std::string& text) {
    char* end = nullptr;
    const double value = std::strtod(text.c_str(), &end);
    // The text must be used up to its end: 12px stops at the p, and an empty text leaves end at
    // its start. Both are refused.
    const bool isNumber = end != text.c_str() && *end == '\0';
    const bool isInRange = value >= slider.lowest && value <= slider.highest;  // nan is not
    // A whole number may be written with a fraction of zero: contrast=3.0 passes, contrast=3.5
    // does not.
    if (isNumber && isInRange && (slider.hasFractions || value == std::trunc(value))) return value;
    throw std::runtime_error(std::string(slider.name) + "=" + text + ": wants " + Range(slider));
}

// Leaves fAngle alone, so crop and angle may come in either order. A negative left or top passes
// here; PlaceCrop checks the position once it knows the photo.
void ReadCrop(const std::string& text, CropRegion& crop) {
    std::istringstream numbers(text);
    char comma[3] = {};
    numbers >> crop.nLeft >> comma[0] >> crop.nTop >> comma[1] >> crop.nWidth >> comma[2] >> crop.nHeight;
    // eof is set only if the last number ends the text, so "10,20,300,200" passes and
    // "10,20,300,200px" does not. Comparing the separators refuses "10;20;300;200".
    const bool isComplete = numbers && numbers.eof() && std::string(comma, 3) == ",,,";
    // A width of 0 must not get through, since PlaceCrop reads it as no crop given.
    if (!isComplete || crop.nWidth < 1 || crop.nHeight < 1)
        throw std::runtime_error("crop=" + text + ": wants " + kCropForm);
}

void ReadEdit(const std::string& argument, Edits& edits) {
    const size_t equals = argument.find('=');
    const std::string name = argument.substr(0, equals);
    // A name without "=" gets an empty value, which ReadNumber and ReadCrop refuse with the text
    // of what they want.
    const std::string value = equals == std::string::npos ? "" : argument.substr(equals + 1);
    if (argument == "auto") return edits.automatic.insert({TASK_NOISE, TASK_TONE, TASK_SATURATION});
    // Has to come before the loop, where ReadNumber would refuse the word auto.
    if (argument == "temperature=auto") return edits.automatic.insert({TASK_WHITE_BALANCE});
    if (name == "crop") return ReadCrop(value, edits.values.cropRotateSetting);
    if (name == kDevice.name) return void(edits.device = ReadNumber(kDevice, value));

    for (const Slider& slider : kSliders) {
        if (name == slider.name) {
            const double number = ReadNumber(slider, value);
            // Naming a slider is enough: exposure=0 pushes its task too.
            if (slider.task != TASK_NONE) edits.tasks.insert(slider.task);
            if (slider.set) {
                slider.set(edits.values, number);
                // A name given twice is kept twice. Both here and in SetNamedSliders the later
                // number is written last and stays.
                edits.sliders.emplace_back(slider.set, number);
            } else if (number == 0) {
                // For a switch the task itself is the value: mono=1 leaves it in the set, and a
                // later mono=0 takes it out again.
                edits.tasks.erase(slider.task);
            }
            return;
        }
    }
    throw std::runtime_error("unknown edit " + argument + "; --help lists them");
}

}  // namespace

std::string ListEdits() {
    std::ostringstream list;
    const auto line = [&](const char* name, const char* meaning, const std::string& neutral,
                          const std::string& values) {
        // setw holds for the next item only, so each column sets its own. It pads but never cuts:
        // master_saturation has 17 characters and leaves two blanks of its 19.
        list << "  " << std::left << std::setw(19) << name << std::setw(27) << meaning << std::setw(9)
             << neutral << values << '\n';
    };
    line("name", "a higher value", "neutral", "values");
    for (const Slider& slider : kSliders)
        line(slider.name, slider.meaning, std::to_string(slider.neutral), Range(slider));
    line("crop", "keeps a part", "", kCropForm);
    line(kDevice.name, kDevice.meaning, "", "its number, counted from 0");
    list << "\n  auto               proposes light, saturation and noise removal; named sliders stay\n"
            "  temperature=auto   proposes temperature and tint, for a photo that was never balanced\n"
            "\n  crop counts in the whole photo: before angle turns it, and with the empty edges that\n"
            "  distortion, vertical and horizontal leave. To crop what these show, edit the result.\n";
    return list.str();
}

Edits ReadEdits(std::span<char*> arguments) {
    Edits edits;
    edits.values.eEffectVersion = EFFECT_VERSION_8;  // to be stored with the edits: it keeps their look
    edits.tasks = {TASK_TONE};  // even without effect: its version chooses the order of all tasks
    edits.values.whiteBalanceSetting.nWhitePointTemperature = kDaylight;
    edits.values.whiteBalanceSetting.nTemperature = kDaylight;
    for (const char* argument : arguments) ReadEdit(argument, edits);
    // Keeps automatic a part of tasks: a task whose values are proposed must also be pushed.
    edits.tasks.insert(edits.automatic.begin(), edits.automatic.end());
    return edits;
}

// Call it after the proposals are in values; before that it only repeats what ReadEdit has
// written. With auto and shadows=20 the fill light is 20 again, while tone fields without a named
// slider keep their proposals.
void SetNamedSliders(Edits& edits) {
    for (const auto& [set, value] : edits.sliders) set(edits.values, value);
}

// Users turn a crop about its centre, the engine about its top left pixel.
void PlaceCrop(CropRegion& crop, int photoWidth, int photoHeight, const CropRect& filled) {
    const bool isFilled = filled.width == photoWidth && filled.height == photoHeight;
    // Nothing to turn or to trim: the width stays 0, which means no crop.
    if (crop.nWidth == 0 && crop.fAngle == 0 && isFilled) return;
    const double radians = crop.fAngle * std::numbers::pi / 180;
    const double cosine = std::cos(radians), sine = std::sin(radians);
    // Measured between pixel centres: left 10 and width 5 cover the pixels 10 to 14, with the
    // centre at 12.
    double x = crop.nLeft + (crop.nWidth - 1) / 2.0, y = crop.nTop + (crop.nHeight - 1) / 2.0;  // the centre

    if (crop.nWidth == 0) {  // the largest part of the photo's proportions
        const double ratio = double(filled.width) / filled.height;
        const double s = std::min(std::fabs(sine), std::fabs(cosine));
        const double c = std::max(std::fabs(sine), std::fabs(cosine));
        // A turned box of w x h spans w*c + h*s by w*s + h*c. With both sides scaled alike, the
        // tighter of the two limits decides. For 600 x 400 at 10 degrees the divisors are 1.10 and
        // 1.245, so the scale is 0.803 and the crop 481 x 321.
        const double scale = 1 / std::max(c + s / ratio, c + s * ratio);
        constexpr double kRounding = 1e-6;  // a quarter turn keeps every pixel
        crop.nWidth = std::max(1, int(filled.width * scale + kRounding));
        crop.nHeight = std::max(1, int(filled.height * scale + kRounding));
        x = filled.x + (filled.width - 1) / 2.0;
        y = filled.y + (filled.height - 1) / 2.0;
    }
    // Width and height now count along the turned picture. A part of 300 x 200 at 90 degrees
    // becomes 200 x 300 and still covers the same pixels of the photo.
    if (std::fabs(sine) > std::fabs(cosine)) std::swap(crop.nWidth, crop.nHeight);  // it lies on its side

    const double a = (crop.nWidth - 1) / 2.0, b = (crop.nHeight - 1) / 2.0;
    // Half the width and height of the upright box around the turned crop; if that box fits in the
    // photo, so do all four corners.
    const double reachX = a * std::fabs(cosine) + b * std::fabs(sine);
    const double reachY = a * std::fabs(sine) + b * std::fabs(cosine);
    // Pixel centres run from 0 to photoWidth - 1, so half a pixel more is the outer edge. A reach
    // to -0.3 passes, one to -0.6 throws.
    constexpr double kTolerance = 0.5;
    if (x - reachX < -kTolerance || x + reachX > photoWidth - 1 + kTolerance || y - reachY < -kTolerance ||
        y + reachY > photoHeight - 1 + kTolerance)
        throw std::runtime_error("the crop" +
                                 std::string(crop.fAngle == 0 ? "" : ", turned about its centre,") +
                                 " reaches beyond the photo of " + std::to_string(photoWidth) + " x " +
                                 std::to_string(photoHeight) + " pixels");
    // Goes from the centre to the corner that becomes the top left pixel. Without an angle this
    // gives back the user's left and top. The 300 x 200 part at 0,0, turned by 90 degrees, has its
    // centre at 149.5, 99.5 and gets 0, 199: its lower left corner, which a clockwise turn brings
    // to the top left.
    crop.nLeft = int(std::lround(x - a * cosine - b * sine));
    crop.nTop = int(std::lround(y + a * sine - b * cosine));
}
