import { expect, test } from "vitest";
import { elevenLabsOf } from "./elevenlabs.ts";
import { fakeElevenLabs } from "./elevenlabs-testing.ts";

test("text becomes speech and speech becomes text, and errors say what to do", async () => {
  const { env, spokenTexts } = await fakeElevenLabs(() => new Date());
  const as = (key: string) => elevenLabsOf(env, key);
  expect(Buffer.from(await as("good").speak("Hello")).toString()).toBe("ID3");
  expect(spokenTexts).toEqual(["Hello"]);
  expect(await as("good").transcribe(Buffer.from("Call me back"))).toBe("Call me back");
  const told = (key: string) =>
    as(key)
      .speak("Hello")
      .catch(({ code, message }) => [code, message]);
  expect(await told("empty")).toEqual([
    "INSUFFICIENT_CREDIT",
    expect.stringContaining("no credit"),
  ]);
  expect(await told("narrow")).toEqual(["ELEVENLABS_REFUSED", "Lacks voices_read"]);
  expect(await told("old")).toEqual(["ELEVENLABS_REFUSED", expect.stringContaining("this key")]);
});
