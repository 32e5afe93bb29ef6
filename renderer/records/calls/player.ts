/** Plays recordings, one at a time in the whole window. */
import { useEffect } from "react";
import { toast } from "sonner";
import { create } from "zustand";
import { whenSessionEnds } from "../../api/this-session.ts";
import { cleanErrorMessage } from "../../ui/error-text.ts";

interface PlayerState {
  /** Whose recording is loaded: `call:` or `ai:`, and the id. */
  key: string | null;
  state: "loading" | "playing" | "paused";
  /** In seconds. */
  at: number;
  length: number;
  /** How loud it is from beginning to end, each from 0 to 1; empty until that is known. */
  wave: readonly number[];
}

const NOTHING: PlayerState = { key: null, state: "paused", at: 0, length: 0, wave: [] };

export const usePlayer = create<PlayerState>()(() => NOTHING);
const { getState, setState } = usePlayer;

export interface Sound {
  bytes: Uint8Array<ArrayBuffer>;
  mime?: string;
}

let audio: HTMLAudioElement | null = null;

function stopPlaying(): void {
  audio?.pause();
  if (audio) URL.revokeObjectURL(audio.src);
  audio = null;
  setState(NOTHING, true);
}
whenSessionEnds(stopPlaying);

/** Starts it, or lets it rest. Answers whether it was started and could be heard. */
export async function togglePlaying(key: string, load: () => Promise<Sound>): Promise<boolean> {
  const now = getState();
  if (now.key === key) {
    if (now.state === "playing") audio?.pause();
    else await audio?.play();
    return false;
  }
  stopPlaying();
  setState({ key, state: "loading" });
  // A press elsewhere meanwhile has the word.
  const isWanted = () => getState().key === key;
  try {
    const { bytes, mime = "audio/mpeg" } = await load();
    if (!isWanted()) return false;
    const own = new Audio(URL.createObjectURL(new Blob([bytes], { type: mime })));
    audio = own;
    const tell = (change: () => Partial<PlayerState>) => () => own === audio && setState(change());
    own.onplay = tell(() => ({ state: "playing" }));
    own.onpause = tell(() => ({ state: "paused" }));
    own.ontimeupdate = tell(() => ({ at: own.currentTime }));
    own.ondurationchange = tell(() =>
      Number.isFinite(own.duration) ? { length: own.duration } : {},
    );
    own.onended = () => own === audio && stopPlaying();
    void waveOf(bytes).then((wave) => own === audio && setState({ wave }));
    await own.play();
    return true;
  } catch (failure) {
    if (!isWanted()) return false;
    stopPlaying();
    const isUnplayable = failure instanceof DOMException;
    toast.error(
      isUnplayable ? "Could not play recording." : cleanErrorMessage(failure, "Playback failed"),
    );
    return false;
  }
}

/** When the phone rings. What is still on its way doesn't begin. */
export function pausePlaying(): void {
  if (getState().state === "loading") stopPlaying();
  else audio?.pause();
}

export function playFrom(seconds: number): void {
  if (!audio) return;
  audio.currentTime = seconds;
  setState({ at: seconds });
}

/** What a page plays ends with it. */
export const useStopOnLeaving = (): void => useEffect(() => stopPlaying, []);

const BARS = 150;

async function waveOf(bytes: Uint8Array<ArrayBuffer>): Promise<number[]> {
  try {
    // The decoder takes its bytes away.
    const sound = await new OfflineAudioContext(1, 1, 8_000).decodeAudioData(bytes.slice().buffer);
    const samples = sound.getChannelData(0);
    const width = Math.max(1, Math.floor(samples.length / BARS));
    const loudest = Array.from({ length: BARS }, (_, bar) =>
      samples
        .subarray(bar * width, (bar + 1) * width)
        .reduce((most, one) => Math.max(most, Math.abs(one)), 0),
    );
    const top = Math.max(...loudest) || 1;
    return loudest.map((one) => one / top);
  } catch {
    return [];
  }
}
