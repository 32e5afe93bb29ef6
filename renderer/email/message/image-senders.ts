/** Each user of this computer has their own list, because loading pictures tells the sender that the email was read. */
import { useAppStore } from "../../stores/app.ts";

const MAX_SENDERS = 500;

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
    localStorage.setItem(key(), JSON.stringify([...senders].slice(-MAX_SENDERS)));
  } catch {
    // The user will be asked again next time.
  }
}
