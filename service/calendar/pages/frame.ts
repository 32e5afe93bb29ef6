/** Shops may show their booking pages within their own websites. */
import { pageFile, showGuestPage } from "../../core/guests/frame.ts";

const files = ["booking.css", "booking-clock.js", "booking-request.js", "booking.js"].map((name) =>
  pageFile(new URL(name, import.meta.url)),
);

export const showBookingPage = (
  page: Omit<Parameters<typeof showGuestPage>[0], "files" | "mayBeFramed" | "made">,
): Promise<Response> => showGuestPage({ ...page, files, mayBeFramed: true, made: "Booking" });
