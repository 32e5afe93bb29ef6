/** The page's entry. */
import "../../bridge/page.ts";
import "../theme/theme.css";
import { createRoot } from "react-dom/client";
import { initAnalytics } from "../analytics/index.ts";
import { SIGN_OUT_EVENT } from "../api/watch.ts";
import { giveNewPagesOwnKeys } from "../records/list/kept-state.ts";
import { printInLight } from "../stores/appearance.ts";
import { useContactPhotoUrl } from "../stores/contact-photos.ts";
import { setContactPhotos } from "../ui/contact-photo.ts";
import { loadWhileIdle } from "../ui/on-demand.ts";
import { guardDoublePresses } from "./double-press.ts";
import { keepFocus } from "./kept-focus.ts";
import { AppRoot } from "./root.tsx";
import { findSession, signOut } from "./session.ts";

/** Milliseconds. */
const LONGEST_BLANK = 200;
const FIRST_SCREEN_TAKES = 1000;

// The desktop has put its own; only a plain browser has none, and only there example data shows.
if (!window.api) (await import("./preview/index.ts")).installPreviewApi();
// In time for the first line of text, which would be measured twice otherwise, and slowly in a font of the system.
void document.fonts.load("1em 'Hanken Grotesk Variable'");
setContactPhotos(useContactPhotoUrl);
guardDoublePresses();
keepFocus();
printInLight();
giveNewPagesOwnKeys();
initAnalytics();
window.addEventListener(SIGN_OUT_EVENT, signOut);
const found = findSession();
// Most people start at home, whose page can arrive while their session is looked for.
void import("../dashboard/home.tsx");
// Nearly always it is found before the browser could show that one waits for it.
await Promise.race([found, new Promise((resolve) => setTimeout(resolve, LONGEST_BLANK))]);
void found.then(() => setTimeout(loadWhileIdle, FIRST_SCREEN_TAKES));
createRoot(document.getElementById("root") as HTMLElement).render(<AppRoot />);
