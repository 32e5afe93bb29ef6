/**
 * Keeps the phone known to Twilio for as long as somebody is signed in: after the account was connected, after sleep, and
 * once a lost network is back.
 */
import type { Device } from "@twilio/voice-sdk";
import { apiClient } from "../../api/client.ts";
import { usePhoneStore } from "../../stores/phone.ts";
import { cleanErrorMessage } from "../../ui/error-text.ts";
import { NUMBERS_CHANGED } from "../numbers-changed.ts";
import { callBy, isCalling, receiveCall } from "./calls.ts";
import { findHeld } from "./held.ts";
import { phoneSounds } from "./sounds.ts";

const FIRST_PAUSE = 2_000;
const LONGEST_PAUSE = 60_000;
/** The voice client comes back by itself from most of what interrupts it. */
const HEALS_WITHIN = 20_000;
/** While the account has no number for calls; somebody may connect one on another computer. */
const NOT_SET_UP_PAUSE = 10 * 60_000;
/** Refusals that only the user can change. */
const NOT_SET_UP = ["TWILIO_NOT_CONNECTED", "VOICE_NOT_SET_UP", "KEY_LOST"];
/** The token is over, or isn't taken. */
const TOKEN_FAULTS = [20101, 20104, 31201, 31204, 31205];

const { getState, setState } = usePhoneStore;

export function keepPhoneReady(): () => void {
  let device: Device | null = null;
  let isStopped = false;
  let isConnecting = false;
  /** It may go on for a while, but not for long. */
  let isSpent = false;
  let pause = FIRST_PAUSE;
  let timer: ReturnType<typeof setTimeout> | undefined;

  const isReady = () => device?.state === "registered";
  const tell = (status: "registering" | "error" | "uninitialized", errorMessage: string | null) =>
    isCalling() ? setState({ errorMessage }) : setState({ status, errorMessage });

  function later(wait = pause): void {
    clearTimeout(timer);
    if (!isStopped) timer = setTimeout(connect, wait);
    pause = Math.min(2 * pause, LONGEST_PAUSE);
  }

  async function connect(): Promise<void> {
    clearTimeout(timer);
    if (isStopped || isConnecting || (isReady() && !isSpent)) return;
    // A call that goes on would end with the device.
    if (isCalling()) return later(FIRST_PAUSE);
    isConnecting = true;
    try {
      if (getState().status !== "error") tell("registering", null);
      const { token } = await apiClient.voice.getToken();
      const next = await openDevice(token);
      if (isStopped || isCalling()) {
        next.destroy();
        return later(FIRST_PAUSE);
      }
      replaceBy(next);
      isSpent = false;
      follow(next);
      later(HEALS_WITHIN);
      // Without a network it waits for one; what else is wrong comes as an event.
      next.register().catch(() => {});
    } catch (failure) {
      if (isStopped) return;
      const isSetUp = !NOT_SET_UP.includes(Object(failure).code);
      tell(isSetUp ? "error" : "uninitialized", cleanErrorMessage(failure, "Could not connect."));
      later(isSetUp ? pause : NOT_SET_UP_PAUSE);
      if (isSetUp) return;
      callBy(null);
      replaceBy(null);
    } finally {
      isConnecting = false;
    }
  }

  function replaceBy(next: Device | null): void {
    const former = device;
    // What the former one still tells concerns nobody.
    device = next;
    former?.destroy();
  }

  function follow(next: Device): void {
    const whenOwn =
      <Args extends unknown[]>(run: (...args: Args) => void) =>
      (...args: Args) => {
        if (next === device && !isStopped) run(...args);
      };
    next.on(
      "registered",
      whenOwn(() => {
        clearTimeout(timer);
        pause = FIRST_PAUSE;
        callBy(next);
        setState({ errorMessage: null, ...(!isCalling() && { status: "ready" }) });
        void findHeld();
      }),
    );
    next.on(
      "unregistered",
      whenOwn(() => {
        callBy(null);
        tell("registering", null);
        later(HEALS_WITHIN);
      }),
    );
    next.on(
      "error",
      whenOwn((failure: { code?: number; message?: string }, call?: unknown) => {
        // A call tells of its own.
        if (call) return;
        console.warn("[voice] device error:", failure.code, failure.message);
        if (TOKEN_FAULTS.includes(Number(failure.code))) {
          isSpent = true;
          later();
        } else if (!isReady()) {
          tell("error", "The connection to Twilio was lost. It is being tried again.");
          later(HEALS_WITHIN);
        }
      }),
    );
    next.on(
      "tokenWillExpire",
      whenOwn(async () => {
        // Without a new one, the device says when the old one is over.
        const fresh = await apiClient.voice.getToken().catch(() => null);
        if (fresh && next === device) next.updateToken(fresh.token);
      }),
    );
    next.on(
      "incoming",
      whenOwn((call) => void receiveCall(call)),
    );
  }

  function tryNow(): void {
    pause = FIRST_PAUSE;
    void connect();
  }
  function beginAnew(): void {
    isSpent = true;
    tryNow();
  }
  window.addEventListener("online", tryNow);
  window.addEventListener(NUMBERS_CHANGED, beginAnew);
  void connect();
  return () => {
    isStopped = true;
    clearTimeout(timer);
    window.removeEventListener("online", tryNow);
    window.removeEventListener(NUMBERS_CHANGED, beginAnew);
    callBy(null);
    device?.destroy();
  };
}

let sounds: Record<string, string> | undefined;

async function openDevice(token: string): Promise<Device> {
  const { Device } = await import("@twilio/voice-sdk");
  sounds ??= phoneSounds();
  return new Device(token, {
    codecPreferences: ["opus", "pcmu"] as never,
    enableImprovedSignalingErrorPrecision: true,
    allowIncomingWhileBusy: false,
    closeProtection: true,
    // A call outlives a network that is gone for a moment.
    maxCallSignalingTimeoutMs: 30_000,
    tokenRefreshMs: 60_000,
    logLevel: "error",
    sounds,
    disableAudioContextSounds: true,
  });
}
