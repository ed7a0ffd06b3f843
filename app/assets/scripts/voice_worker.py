"""Hears and speaks: one JSON request on each line, one answer on each line. The models lie beside this file; each is
loaded when it is first needed, and kept.
"""
import json
import os
import sys
import tempfile
import wave

FOLDER = os.path.dirname(os.path.abspath(__file__))
models = {}


def ears():
    if "ears" not in models:
        from faster_whisper import WhisperModel
        how = {"device": "cpu", "compute_type": "int8"}
        try:  # without a look at the network
            models["ears"] = WhisperModel("tiny", local_files_only=True, **how)
        except Exception:  # it isn't here yet
            models["ears"] = WhisperModel("tiny", **how)
    return models["ears"]


def mouth():
    if "mouth" not in models:
        from kokoro_onnx import Kokoro
        models["mouth"] = Kokoro(os.path.join(FOLDER, "kokoro-v1.0.onnx"), os.path.join(FOLDER, "voices-v1.0.bin"))
    return models["mouth"]


def warm_up(request):
    ears()
    if request.get("only") != "stt":
        mouth()
    return {}


def understand(request):
    try:
        parts, _ = ears().transcribe(request["path"], language=request.get("language") or None, beam_size=1,
                                     vad_filter=True)
        return {"text": " ".join(part.text.strip() for part in parts).strip()}
    finally:  # whoever asked may have been killed meanwhile
        try:
            os.unlink(request["path"])
        except OSError:
            pass


def say(request):
    sound, rate = mouth().create(request["text"].strip(), voice=request.get("voice") or "af_heart",
                                 speed=float(request.get("speed") or 1.08), lang="en-us")
    path = request.get("out")
    if not path:
        handle, path = tempfile.mkstemp(suffix=".wav")
        os.close(handle)
    with wave.open(path, "wb") as out:
        out.setnchannels(1)
        out.setsampwidth(2)
        out.setframerate(int(rate))
        out.writeframes((sound.clip(-1.0, 1.0) * 32767).astype("<i2").tobytes())
    return {"path": path}


COMMANDS = {"warmup": warm_up, "stt": understand, "tts": say}


def answer(line):
    reply = {}
    try:
        request = json.loads(line)
        if "id" in request:
            reply["id"] = request["id"]
        command = COMMANDS.get(request.get("cmd"))
        if not command:
            return {**reply, "ok": False, "error": "unknown cmd"}
        return {**reply, "ok": True, **command(request)}
    except Exception as error:  # whatever a library throws: the next request may work
        return {**reply, "ok": False, "error": str(error) or type(error).__name__}


def main():
    os.umask(0o077)
    # What libraries print must not stand between the answers.
    answers = os.fdopen(os.dup(1), "w", buffering=1)
    os.dup2(2, 1)
    print(json.dumps({"ready": True}), file=answers)
    for line in sys.stdin.buffer:
        if line.strip():
            print(json.dumps(answer(line)), file=answers)


main()
