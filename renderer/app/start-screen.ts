import { whenSessionEnds } from "../api/this-session.ts";
import { pageExists } from "../stores/pages.ts";

const LAST_SCREEN = "hv.lastScreen";

/** `choice` is the value of the setting `default_screen`. */
export function startScreen(choice: string | null | undefined): string {
  const route = choice === "last" ? localStorage.getItem(LAST_SCREEN) : `/${choice}`;
  return route && pageExists(route) ? route : "/dashboard";
}

/** Returns the route before a crash. After a crash, the shell opens the window with "?again" and the old route. */
export function routeBeforeCrash(): string | undefined {
  const route = location.search === "?again" ? location.hash.slice(1) : "";
  return pageExists(route) ? route : undefined;
}

export const rememberScreen = (route: string) => localStorage.setItem(LAST_SCREEN, route);

// The next user of this computer must not see a record of this one.
whenSessionEnds(() => localStorage.removeItem(LAST_SCREEN));
