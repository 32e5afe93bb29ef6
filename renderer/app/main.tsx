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
import { waitForUser } from "../ui/use-seen-value.ts";
import { guardDoublePresses } from "./double-press.ts";
import { keepFocus } from "./kept-focus.ts";
import { AppRoot } from "./root.tsx";
import { findSession, signOut } from "./session.ts";

const MAX_BLANK_MS = 200;
const PRELOAD_AFTER_MS = 1000;

// Only an ordinary browser has no `api`. It shows the preview with example data.
if (!window.api) (await import("./preview/index.ts")).installPreviewApi();
// Load the font before the first text is drawn. Otherwise the browser measures all texts twice.
void document.fonts.load("1em 'Hanken Grotesk Variable'");
setContactPhotos(useContactPhotoUrl);
guardDoublePresses();
keepFocus();
waitForUser();
printInLight();
giveNewPagesOwnKeys();
initAnalytics();
window.addEventListener(SIGN_OUT_EVENT, signOut);
const sessionFound = findSession();
// Most users start at Home, so load its code while the session is loading.
void import("../dashboard/home.tsx");
// Wait a moment before drawing. The session usually arrives in time, and no loading screen flashes.
await Promise.race([sessionFound, new Promise((resolve) => setTimeout(resolve, MAX_BLANK_MS))]);
void sessionFound.then(() => setTimeout(loadWhileIdle, PRELOAD_AFTER_MS));
createRoot(document.getElementById("root") as HTMLElement).render(<AppRoot />);
