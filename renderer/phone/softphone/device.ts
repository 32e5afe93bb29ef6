/**
 * Keeps the phone registered at Twilio while the user is signed in. Registers it again after the account was connected,
 * after sleep, and once a lost network is back.
 */
import type { Device } from "@twilio/voice-sdk";
import { apiClient } from "../../api/client.ts";
import { usePhoneStore } from "../../stores/phone.ts";
import { cleanErrorMessage } from "../../ui/error-text.ts";
import { NUMBERS_CHANGED } from "../numbers-changed.ts";
import { isCalling, receiveCall, setDevice } from "./calls.ts";
import { loadHeldCalls } from "./held.ts";
import { phoneSounds } from "./sounds.ts";

const MIN_RETRY_MS = 2_000;
const MAX_RETRY_MS = 60_000;
/** The voice client recovers from most interruptions by itself within this time. */
const RECOVERY_MS = 20_000;
/** Used while the account has no number for calls. The user may connect one on another computer. */
const NOT_SET_UP_RETRY_MS = 10 * 60_000;
/** Error codes that last until the user changes the settings. */
const NOT_SET_UP = ["TWILIO_NOT_CONNECTED", "VOICE_NOT_SET_UP", "KEY_LOST"];
/** The token has expired or is refused. */
const TOKEN_ERRORS = [20101, 20104, 31201, 31204, 31205];

const { getState, setState } = usePhoneStore;

export function keepPhoneReady(): () => void {
  let device: Device | null = null;
  let isStopped = false;
  let isConnecting = false;
  /** The device may still work for a moment, but has to be replaced. */
  let needsReplacing = false;
  let retryMs = MIN_RETRY_MS;
  let timer: ReturnType<typeof setTimeout> | undefined;

  const isReady = () => device?.state === "registered";
  const setStatus = (
    status: "registering" | "error" | "uninitialized",
    errorMessage: string | null,
  ) => (isCalling() ? setState({ errorMessage }) : setState({ status, errorMessage }));

  function retryLater(delay = retryMs): void {
    clearTimeout(timer);
    if (!isStopped) timer = setTimeout(connect, delay);
    retryMs = Math.min(2 * retryMs, MAX_RETRY_MS);
  }

  async function connect(): Promise<void> {
    clearTimeout(timer);
    if (isStopped || isConnecting || (isReady() && !needsReplacing)) return;
    // Replacing the device would end the running call.
    if (isCalling()) return retryLater(MIN_RETRY_MS);
    isConnecting = true;
    try {
      if (getState().status !== "error") setStatus("registering", null);
      const { token } = await apiClient.voice.getToken();
      const next = await openDevice(token);
      if (isStopped || isCalling()) {
        next.destroy();
        return retryLater(MIN_RETRY_MS);
      }
      replaceDevice(next);
      needsReplacing = false;
      addListeners(next);
      retryLater(RECOVERY_MS);
      // Without a network, this waits for one. Other problems arrive as an `error` event.
      next.register().catch(() => {});
    } catch (failure) {
      if (isStopped) return;
      const isSetUp = !NOT_SET_UP.includes(Object(failure).code);
      setStatus(
        isSetUp ? "error" : "uninitialized",
        cleanErrorMessage(failure, "Could not connect."),
      );
      retryLater(isSetUp ? retryMs : NOT_SET_UP_RETRY_MS);
      if (isSetUp) return;
      setDevice(null);
      replaceDevice(null);
    } finally {
      isConnecting = false;
    }
  }

  function replaceDevice(next: Device | null): void {
    const former = device;
    // Comes first, so that the last events of the former device are ignored.
    device = next;
    former?.destroy();
  }

  function addListeners(next: Device): void {
    const ifCurrent =
      <Args extends unknown[]>(run: (...args: Args) => void) =>
      (...args: Args) => {
        if (next === device && !isStopped) run(...args);
      };
    next.on(
      "registered",
      ifCurrent(() => {
        clearTimeout(timer);
        retryMs = MIN_RETRY_MS;
        setDevice(next);
        setState({ errorMessage: null, ...(!isCalling() && { status: "ready" }) });
        void loadHeldCalls();
      }),
    );
    next.on(
      "unregistered",
      ifCurrent(() => {
        setDevice(null);
        setStatus("registering", null);
        retryLater(RECOVERY_MS);
      }),
    );
    next.on(
      "error",
      ifCurrent((failure: { code?: number; message?: string }, call?: unknown) => {
        // `calls.ts` handles the errors of calls.
        if (call) return;
        console.warn("[voice] device error:", failure.code, failure.message);
        if (TOKEN_ERRORS.includes(Number(failure.code))) {
          needsReplacing = true;
          retryLater();
        } else if (!isReady()) {
          setStatus("error", "The connection to Twilio was lost. It is being tried again.");
          retryLater(RECOVERY_MS);
        }
      }),
    );
    next.on(
      "tokenWillExpire",
      ifCurrent(async () => {
        // If this fails, the device reports an error once the old token has expired.
        const fresh = await apiClient.voice.getToken().catch(() => null);
        if (fresh && next === device) next.updateToken(fresh.token);
      }),
    );
    next.on(
      "incoming",
      ifCurrent((call) => void receiveCall(call)),
    );
  }

  function tryNow(): void {
    retryMs = MIN_RETRY_MS;
    void connect();
  }
  function reconnect(): void {
    needsReplacing = true;
    tryNow();
  }
  window.addEventListener("online", tryNow);
  window.addEventListener(NUMBERS_CHANGED, reconnect);
  void connect();
  return () => {
    isStopped = true;
    clearTimeout(timer);
    window.removeEventListener("online", tryNow);
    window.removeEventListener(NUMBERS_CHANGED, reconnect);
    setDevice(null);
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
    // Keeps a call alive if the network fails for a moment.
    maxCallSignalingTimeoutMs: 30_000,
    tokenRefreshMs: 60_000,
    logLevel: "error",
    sounds,
    disableAudioContextSounds: true,
  });
}
