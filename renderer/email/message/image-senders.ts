/** Whose pictures are always loaded on this computer. */
const KEY = "hv.email.showImagesFrom";
const MOST = 500;

const stored = (): string[] => JSON.parse(localStorage.getItem(KEY) ?? "[]");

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
    localStorage.setItem(KEY, JSON.stringify([...senders].slice(-MOST)));
  } catch {
    // Then they are asked for again next time.
  }
}
