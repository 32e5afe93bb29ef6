/** The page's entry. */
import "../../bridge/page.ts";
import "../theme/theme.css";
import { createRoot } from "react-dom/client";
import { initAnalytics } from "../analytics/index.ts";
import { useContactPhotoUrl } from "../stores/contact-photos.ts";
import { setContactPhotos } from "../ui/contact-photo.ts";
import { formatCents } from "../ui/money.ts";
import { AppRoot } from "./root.tsx";
import { findSession } from "./session.ts";

// The desktop has put its own; only a plain browser has none, and only there example data shows.
if (!window.api) (await import("./preview/index.ts")).installPreviewApi();
setContactPhotos(useContactPhotoUrl);
initAnalytics();
void findSession();
// While the session is looked for: most people start at home, and a browser is slow to write its first amount.
void import("../dashboard/home.tsx");
formatCents(0);
createRoot(document.getElementById("root") as HTMLElement).render(<AppRoot />);
