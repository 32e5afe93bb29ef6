/** How a key combination is called on this computer. */
const isMac = /Mac|iPhone|iPad/.test(navigator.platform);

/** `shortcut("K")` is "⌘K" on a Mac and "Ctrl K" elsewhere. */
export const shortcut = (key: string): string => (isMac ? `⌘${key}` : `Ctrl ${key}`);
