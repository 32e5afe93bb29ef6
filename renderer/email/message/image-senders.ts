/** Whose pictures this user always loads on this computer. The next one hasn't told these senders that they read. */
import { useAppStore } from "../../stores/app.ts";

const MOST = 500;

const key = () => `hv.email.showImagesFrom ${useAppStore.getState().userId}`;
const stored = (): string[] => JSON.parse(localStorage.getItem(key()) ?? "[]");

export function isImageSenderAllowed(address: string | null): boolean {
  try {
    return address !== null && stored().includes(address.toLowerCase());
  } catch {
    return false;
  }
}

export function allowImagesFrom(address: string): void {
  try {
    const senders = new Set([...stored(), address.toLowerCase()]);
    localStorage.setItem(key(), JSON.stringify([...senders].slice(-MOST)));
  } catch {
    // Then they are asked for again next time.
  }
}
