/** The page's entry. */
import "../../bridge/page.ts";
import "../theme/theme.css";
import { createRoot } from "react-dom/client";
import { initAnalytics } from "../analytics/index.ts";
import { useContactPhotoUrl } from "../stores/contact-photos.ts";
import { setContactPhotos } from "../ui/contact-photo.ts";
import { AppRoot } from "./root.tsx";
import { findSession } from "./session.ts";

// The desktop has put its own; only a plain browser has none, and only there example data shows.
if (!window.api) (await import("./preview/index.ts")).installPreviewApi();
setContactPhotos(useContactPhotoUrl);
initAnalytics();
void findSession();
// Most people start at home, whose page can arrive while their session is looked for.
void import("../dashboard/home.tsx");
createRoot(document.getElementById("root") as HTMLElement).render(<AppRoot />);
