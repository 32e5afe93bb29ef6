/** Remembers what happens only once per computer, such as a hint. If the browser can't store it, it happens again. */

export function readLocalFlag(key: string): boolean {
  try {
    return localStorage.getItem(key) === "1";
  } catch {
    return false;
  }
}

export function writeLocalFlag(key: string, isSet = true): void {
  try {
    if (isSet) localStorage.setItem(key, "1");
    else localStorage.removeItem(key);
  } catch {
    // Ignored, see above.
  }
}
