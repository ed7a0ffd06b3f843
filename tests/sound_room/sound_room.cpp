/*
 * A private PulseAudio server with a null sink lets whatever is played be recorded again from the
 * sink's monitor. Two small Python modules take the places of the speech recognizer and the voice,
 * either laid out in a ready virtual environment or packed as wheels for an installer to find. The
 * constructor returns only once the server answers; after that play() speaks into the room, until
 * pull_out() takes the server away.
 */
#include "tests/sound_room/sound_room.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <stdexcept>
#include <vector>

#include "base/sync/deadline.h"

namespace zelk::test {
namespace {

// The grammar allows nothing but one or more of SENTENCES, so a test has to speak one of these to
// be understood. Recordings must be 16 kHz, mono and 16 bits. If nothing was recognized the list
// is empty; either way the result is a pair whose second half is None.
constexpr std::string_view kEars = R"py(import collections
import os
import sys
import wave

sys.path.append("/usr/lib/python3/dist-packages")
import pocketsphinx

SENTENCES = ["open the window", "what is the weather", "please stop now", "write a letter", "hello world"]
MODELS = "/usr/share/pocketsphinx/model/en-us/"
Part = collections.namedtuple("Part", "text")


class WhisperModel:
    def __init__(self, size, device, compute_type):
        config = pocketsphinx.Decoder.default_config()
        config.set_string("-hmm", MODELS + "en-us")
        config.set_string("-dict", MODELS + "cmudict-en-us.dict")
        config.set_string("-logfn", os.devnull)
        self.decoder = pocketsphinx.Decoder(config)
        grammar = "#JSGF V1.0; grammar all; public <all> = ( %s )+;" % " | ".join(SENTENCES)
        self.decoder.set_jsgf_string("all", grammar)
        self.decoder.set_search("all")

    def transcribe(self, path, language, beam_size, vad_filter):
        if language != "en":
            raise ValueError("'%s' is not a valid language code" % language)
        with wave.open(path, "rb") as sound:
            assert (sound.getframerate(), sound.getnchannels(), sound.getsampwidth()) == (16000, 1, 2)
            samples = sound.readframes(sound.getnframes())
        self.decoder.start_utt()
        self.decoder.process_raw(samples, False, True)
        self.decoder.end_utt()
        found = self.decoder.hyp()
        return [Part(" " + found.hypstr)] if found else [], None
)py";

// Sound answers clip(), a multiplication and astype() with itself, so a caller's chain of array
// operations ends in tobytes() with espeak-ng's samples unchanged, and numpy isn't needed. Both
// model files must hold exactly "a model". The voice and the speed are ignored, and "--" keeps a
// text that begins with a dash from being taken for an option.
constexpr std::string_view kMouth = R"py(import io
import subprocess
import wave


class Sound:
    """As much of an array as is asked for."""

    def __init__(self, samples):
        self.samples = samples

    def clip(self, low, high):
        return self

    def __mul__(self, factor):
        return self

    def astype(self, kind):
        return self

    def tobytes(self):
        return self.samples


class Kokoro:
    def __init__(self, model, voices):
        for path in (model, voices):
            with open(path, "rb") as file:
                assert file.read() == b"a model", "InvalidProtobuf"

    def create(self, text, voice, speed, lang):
        spoken = subprocess.run(["espeak-ng", "-v", lang, "--stdout", "--", text], check=True, capture_output=True)
        with wave.open(io.BytesIO(spoken.stdout)) as sound:
            return Sound(sound.readframes(1 << 30)), sound.getframerate()
)py";

// Wheels of the packages whose modules stand in the folder.
constexpr std::string_view kPack = R"py(
import os, sys, zipfile
folder = sys.argv[1]
for name in ("kokoro_onnx", "faster_whisper", "numpy"):
    about = name + "-1.0.dist-info/"
    with zipfile.ZipFile(os.path.join(folder, name + "-1.0-py3-none-any.whl"), "w") as wheel:
        if os.path.exists(os.path.join(folder, name + ".py")):
            wheel.write(os.path.join(folder, name + ".py"), name + ".py")
        wheel.writestr(about + "METADATA", "Metadata-Version: 2.1\nName: %s\nVersion: 1.0\n" % name)
        wheel.writestr(about + "WHEEL", "Wheel-Version: 1.0\nRoot-Is-Purelib: true\nTag: py3-none-any\n")
        wheel.writestr(about + "RECORD", "")
)py";

}  // namespace

// `home` is kept by reference and has to outlive this object.
SoundRoom::SoundRoom(const TempFolder& home) : home_(home) {
    const std::string socket = home / "sound";
    runtime_.emplace("XDG_RUNTIME_DIR", home.path().c_str());
    server_.emplace("PULSE_SERVER", ("unix:" + socket).c_str());
    // "-n" skips the machine's own start script, so only the two modules named here are loaded.
    // The idle time of -1 keeps the server running while nobody is connected, and anonymous access
    // spares clients the cookie.
    auto server = Child::start(
        {.argv = {"pulseaudio", "-n", "--daemonize=no", "--exit-idle-time=-1", "--disable-shm=yes",
                  "--use-pid-file=no", "-L", "module-null-sink sink_name=room", "-L",
                  "module-native-protocol-unix auth-anonymous=1 socket=" + socket},
         .out = Command::Stream::null,
         .err = Command::Stream::null});
    if (!server) throw std::runtime_error("pulseaudio: " + std::string(server.error().name));
    child_ = *std::move(server);
    // The socket takes a moment to appear, so this asks until pactl succeeds. One deadline covers
    // the loop and each call in it, so a call that hangs can't stretch the minute.
    for (const Deadline end = Deadline::in_ms(60'000); !end.passed();)
        if (auto told = run({.argv = {"pactl", "info"}}, {.deadline = end}); told && told->end.ok()) return;
    throw std::runtime_error("pulseaudio doesn't answer");
}

void SoundRoom::install_models(const std::string& state_folder) const {
    // As `python3 -m venv` makes it.
    namespace fs = std::filesystem;
    const fs::path folder = state_folder + "/voice-env";
    // The folder is named after the interpreter behind the link: if python3 leads to python3.12,
    // the modules go to lib/python3.12/site-packages, where that Python looks.
    const fs::path packages = folder / "lib" / fs::canonical("/usr/bin/python3").filename() / "site-packages";
    fs::create_directories(folder / "bin");
    // This throws if the link exists, so a state folder can be furnished only once.
    fs::create_symlink("/usr/bin/python3", folder / "bin/python");
    const auto write = [&](const fs::path& path, std::string_view text) {
        // The path is made relative to the home, so the state folder has to lie inside it.
        home_.write(fs::relative(path, home_.path()), std::string(text));
    };
    // By this file Python knows the folder for a virtual environment and uses its site-packages.
    write(folder / "pyvenv.cfg", "home = /usr/bin\n");
    write(packages / "faster_whisper.py", kEars);
    write(packages / "kokoro_onnx.py", kMouth);
    for (const char* model : {"kokoro-v1.0.onnx", "voices-v1.0.bin"}) write(folder / model, "a model");
}

// There is no numpy.py in the folder, so numpy's wheel holds metadata alone: enough for an
// installer that wants the dependency.
void SoundRoom::offer_packages() {
    home_.write("wheels/faster_whisper.py", std::string(kEars));
    home_.write("wheels/kokoro_onnx.py", std::string(kMouth));
    const std::string folder = home_ / "wheels";
    const auto packed = run({.argv = {"/usr/bin/python3", "-c", std::string(kPack), folder}},
                            {.deadline = Deadline::in_ms(60'000)});
    EXPECT_TRUE(packed && packed->end.ok()) << (packed ? packed->err : "");
    // pip and uv each get the same two settings: ask no index, and look in the folder of wheels.
    // The last one keeps uv from downloading a Python.
    for (const auto& [name, value] : {std::pair{"PIP_NO_INDEX", "1"},
                                      {"PIP_FIND_LINKS", folder.c_str()},
                                      {"UV_NO_INDEX", "1"},
                                      {"UV_FIND_LINKS", folder.c_str()},
                                      {"UV_PYTHON_DOWNLOADS", "never"}})
        packages_.emplace_back(name, value);
}

void SoundRoom::play(std::string_view words) const {
    // Who starts to listen while others take the machine may miss the first words.
    const auto listens = [] {
        const auto told = run({.argv = {"pactl", "list", "short", "source-outputs"}},
                              {.deadline = Deadline::in_ms(60'000)});
        return told && !told->out.empty();
    };
    // A source output is a stream that somebody records. If none appears within a minute the words
    // are played all the same.
    for (const Deadline end = Deadline::in_ms(60'000); !end.passed() && !listens();) continue;
    const std::string file = home_ / "words.wav";
    for (const std::vector<std::string>& program :
         {std::vector<std::string>{"espeak-ng", "-v", "en-us", "-w", file, "--", std::string(words)},
          {"paplay", file}}) {
        // The first program writes the file that the second plays. paplay ends when the sound has
        // been played, which is why play() returns only then.
        const auto done = run({.argv = program}, {.deadline = Deadline::in_ms(60'000)});
        EXPECT_TRUE(done && done->end.ok()) << program[0] << (done ? done->err : "");
    }
}

// The environment variables stay, so programs still turn to this socket and find nobody there.
void SoundRoom::pull_out() { child_.reset(); }

}  // namespace zelk::test
