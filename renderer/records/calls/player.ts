/** Plays recordings, one at a time in the whole window. */
import { useEffect } from "react";
import { toast } from "sonner";
import { create } from "zustand";
import { whenSessionEnds } from "../../api/this-session.ts";
import { cleanErrorMessage } from "../../ui/error-text.ts";

interface PlayerState {
  /** The loaded recording: `call:` or `ai:`, and the call's id. */
  key: string | null;
  state: "loading" | "playing" | "paused";
  /** In seconds. */
  at: number;
  length: number;
  /** The volume from beginning to end, each value from 0 to 1. Empty until it is known. */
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

/** Plays or pauses. Returns true if it started a recording that wasn't loaded before. */
export async function togglePlaying(key: string, load: () => Promise<Sound>): Promise<boolean> {
  const now = getState();
  if (now.key === key) {
    if (now.state === "playing") audio?.pause();
    else await audio?.play();
    return false;
  }
  stopPlaying();
  setState({ key, state: "loading" });
  // False once the user has started another recording.
  const isCurrent = () => getState().key === key;
  try {
    const { bytes, mime = "audio/mpeg" } = await load();
    if (!isCurrent()) return false;
    const sound = new Audio(URL.createObjectURL(new Blob([bytes], { type: mime })));
    audio = sound;
    const ifCurrent = (change: () => Partial<PlayerState>) => () =>
      sound === audio && setState(change());
    sound.onplay = ifCurrent(() => ({ state: "playing" }));
    sound.onpause = ifCurrent(() => ({ state: "paused" }));
    sound.ontimeupdate = ifCurrent(() => ({ at: sound.currentTime }));
    sound.ondurationchange = ifCurrent(() =>
      Number.isFinite(sound.duration) ? { length: sound.duration } : {},
    );
    sound.onended = () => sound === audio && stopPlaying();
    void waveOf(bytes).then((wave) => sound === audio && setState({ wave }));
    await sound.play();
    return true;
  } catch (failure) {
    if (!isCurrent()) return false;
    stopPlaying();
    const isUnplayable = failure instanceof DOMException;
    toast.error(
      isUnplayable ? "Could not play recording." : cleanErrorMessage(failure, "Playback failed"),
    );
    return false;
  }
}

/** For when the phone rings. A recording that is still loading doesn't start. */
export function pausePlaying(): void {
  if (getState().state === "loading") stopPlaying();
  else audio?.pause();
}

export function playFrom(seconds: number): void {
  if (!audio) return;
  audio.currentTime = seconds;
  setState({ at: seconds });
}

export const useStopOnLeaving = (): void => useEffect(() => stopPlaying, []);

const BARS = 150;

async function waveOf(bytes: Uint8Array<ArrayBuffer>): Promise<number[]> {
  try {
    // `decodeAudioData` empties the buffer it gets, so pass a copy.
    const sound = await new OfflineAudioContext(1, 1, 8_000).decodeAudioData(bytes.slice().buffer);
    const samples = sound.getChannelData(0);
    const width = Math.max(1, Math.floor(samples.length / BARS));
    const volumes = Array.from({ length: BARS }, (_, bar) =>
      samples
        .subarray(bar * width, (bar + 1) * width)
        .reduce((most, sample) => Math.max(most, Math.abs(sample)), 0),
    );
    const loudest = Math.max(...volumes) || 1;
    return volumes.map((volume) => volume / loudest);
  } catch {
    return [];
  }
}
