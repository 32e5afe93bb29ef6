/**
 * Uses ElevenLabs with the user's own key: speech, transcripts, and the agent behind the receptionist.
 * `ELEVENLABS_URL` sets another address.
 */
import { z } from "zod";
import { isSurelyNotSent } from "../jobs/attempt.ts";
import { Refusal, refuse } from "../refusal.ts";

type Env = Record<string, string | undefined>;

export const elevenLabsUrl = (env: Env) => env.ELEVENLABS_URL ?? "https://api.elevenlabs.io";

const TIMEOUT_MS = 60_000;

interface RequestOptions {
  method?: "POST" | "PATCH" | "DELETE";
  /** Sent as JSON, unless it is a form. */
  body?: object | FormData;
  /** The request can be repeated safely, so a lost reply counts as a missing connection. */
  isRepeatable?: boolean;
}

const voices = z.object({ voices: z.array(z.object({ voice_id: z.string() })) });
const transcript = z.object({ text: z.string() });

export type ElevenLabs = ReturnType<typeof elevenLabsOf>;

export function elevenLabsOf(env: Env, key: string) {
  async function request(path: string, question: RequestOptions = {}): Promise<Response> {
    const { body, method } = question;
    const isForm = body instanceof FormData;
    const how = method ?? (body ? "POST" : "GET");
    const mayBeDone = how === "POST" && !question.isRepeatable;
    let response: Response;
    try {
      response = await fetch(elevenLabsUrl(env) + path, {
        method: how,
        headers: {
          "xi-api-key": key,
          ...(body && !isForm && { "content-type": "application/json" }),
        },
        body: isForm ? body : body && JSON.stringify(body),
        signal: AbortSignal.timeout(TIMEOUT_MS),
      });
    } catch (error) {
      throw mayBeDone && !isSurelyNotSent(error) ? outcomeUnknown() : unreachable();
    }
    if (response.ok) return response;
    if (response.status >= 500) throw mayBeDone ? outcomeUnknown() : unreachable();
    throw refusalOf(response.status, await response.json().catch(() => null));
  }

  async function ask<S extends z.ZodType>(
    schema: S,
    path: string,
    question?: RequestOptions,
  ): Promise<z.output<S>> {
    const reply = schema.safeParse(await (await request(path, question)).json().catch(() => null));
    if (reply.success) return reply.data;
    console.error("[elevenlabs] A reply that can't be read:", reply.error.message);
    throw unreachable();
  }

  return {
    request,
    ask,
    async speak(text: string): Promise<Uint8Array> {
      const [voice] = (await ask(voices, "/v1/voices")).voices;
      if (!voice) throw refuse("ELEVENLABS_REFUSED", "Your ElevenLabs account has no voice yet.");
      const path = `/v1/text-to-speech/${voice.voice_id}?output_format=mp3_44100_64`;
      // Other models read words in brackets, such as [warm], aloud.
      const body = { text, model_id: "eleven_v3" };
      return (await request(path, { body })).bytes();
    },
    /** Returns the spoken words, or an empty text if nobody speaks. */
    async transcribe(sound: Uint8Array): Promise<string> {
      const body = new FormData();
      body.set("model_id", "scribe_v2");
      body.set("tag_audio_events", "false");
      body.set("timestamps_granularity", "none");
      body.set("file", new Blob([new Uint8Array(sound)], { type: "audio/mpeg" }), "call.mp3");
      return (await ask(transcript, "/v1/speech-to-text", { body })).text.trim();
    },
  };
}

/** True if the requested item was deleted at ElevenLabs. */
export const isGone = (error: unknown): boolean =>
  error instanceof Refusal && (error.details as { isGone?: boolean }).isGone === true;

const outcomeUnknown = () =>
  refuse(
    "MAYBE_SENT",
    "ElevenLabs didn't answer, so this may have been done. Look before you try again.",
  );
const unreachable = () =>
  refuse("ELEVENLABS_FAILED", "ElevenLabs can't be reached. Check your connection and try again.", {
    unreached: "ElevenLabs",
  });

const faultDetail = z.object({ status: z.string().catch(""), message: z.string().catch("") });
const fault = z.object({ detail: faultDetail }).catch({ detail: { status: "", message: "" } });

function refusalOf(httpStatus: number, reply: unknown): Refusal {
  const { status, message } = fault.parse(reply).detail;
  if (httpStatus === 429) {
    return refuse("RATE_LIMITED", "ElevenLabs asks for a pause. Try again in a minute.");
  }
  if (status === "quota_exceeded") {
    return refuse("INSUFFICIENT_CREDIT", "Your ElevenLabs account has no credit left for this.");
  }
  if (httpStatus === 401 && status !== "missing_permissions") {
    return refuse(
      "ELEVENLABS_REFUSED",
      "ElevenLabs doesn't accept this key. Copy it again from your account there.",
    );
  }
  return refuse("ELEVENLABS_REFUSED", message || `ElevenLabs refused this (${httpStatus}).`, {
    status,
    isGone: httpStatus === 404,
  });
}
