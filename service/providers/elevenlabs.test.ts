import type { AddressInfo } from "node:net";
import { serve } from "@hono/node-server";
import { Hono } from "hono";
import { expect, onTestFinished, test } from "vitest";
import { elevenLabsOf } from "./elevenlabs.ts";

async function account() {
  const app = new Hono();
  const heard: unknown[] = [];
  const refusal = (status: string, message: string) => ({ detail: { status, message } });
  app.use(async (c, next) => {
    const key = c.req.header("xi-api-key");
    if (key === "empty") return c.json(refusal("quota_exceeded", "0 credits"), 401);
    if (key === "narrow") return c.json(refusal("missing_permissions", "Lacks voices_read"), 401);
    if (key !== "good") return c.json(refusal("invalid_api_key", "Invalid"), 401);
    return next();
  });
  app.get("/v1/voices", (c) => c.json({ voices: [{ voice_id: "v1" }] }));
  app.post("/v1/text-to-speech/v1", async (c) => {
    heard.push((await c.req.json()).text);
    return c.body("ID3");
  });
  app.post("/v1/speech-to-text", async (c) => {
    const { file } = await c.req.parseBody();
    return c.json({ text: file instanceof File ? ` ${await file.text()}\n` : "" });
  });
  const server = serve({ fetch: app.fetch, hostname: "127.0.0.1", port: 0 });
  await new Promise<void>((there) => server.once("listening", there));
  onTestFinished(() => void server.close());
  const ELEVENLABS_URL = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  return { heard, as: (key: string) => elevenLabsOf({ ELEVENLABS_URL }, key) };
}

test("a text becomes a sound and a sound a text, and a refusal says what to do", async () => {
  const { as, heard } = await account();
  expect(Buffer.from(await as("good").speak("Hello")).toString()).toBe("ID3");
  expect(heard).toEqual(["Hello"]);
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
