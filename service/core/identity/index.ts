import type { Area } from "../area.ts";
import { servePageFont } from "../http/page.ts";
import { serveConfirmations } from "../providers/confirm-connection.ts";
import { serveConnecting } from "../providers/connecting.ts";
import { serveGoogleSignIn } from "./google.ts";
import { serveLinkPages } from "./link-pages.ts";
import { serveSecurity } from "./security.ts";
import { serveSignIn } from "./sign-in.ts";

export const identity: Area = {
  publicRoutes(app, service) {
    servePageFont(app);
    serveSignIn(app, service);
    serveLinkPages(app, service);
    serveGoogleSignIn(app, service);
    serveConnecting(app, service);
  },
  routes(app, service) {
    serveSecurity(app, service);
    serveConfirmations(app, service);
  },
};
