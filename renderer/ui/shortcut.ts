/** Names of keyboard shortcuts on this computer. */
const isMac = /Mac|iPhone|iPad/.test(navigator.platform);

/** `shortcut("K")` is "⌘K" on a Mac and "Ctrl K" elsewhere. */
export const shortcut = (key: string): string => (isMac ? `⌘${key}` : `Ctrl ${key}`);

export const isSaveKey = ({ key, ctrlKey, metaKey }: KeyStroke): boolean =>
  key.toLowerCase() === "s" && (ctrlKey || metaKey);

type KeyStroke = Pick<KeyboardEvent, "key" | "ctrlKey" | "metaKey">;
