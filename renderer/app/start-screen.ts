/** Where the app opens, as chosen in the preferences. */
import { whenSessionEnds } from "./this-session.ts";

const LAST_SCREEN = "hv.lastScreen";

export function startScreen(choice: string | null | undefined): string {
  if (choice === "contacts" || choice === "tasks") return `#/${choice}`;
  if (choice === "last") return localStorage.getItem(LAST_SCREEN) ?? "#/dashboard";
  return "#/dashboard";
}

export const rememberScreen = (hash: string) => localStorage.setItem(LAST_SCREEN, hash);

// The next user of this computer must not land on a record of the former one.
whenSessionEnds(() => localStorage.removeItem(LAST_SCREEN));
