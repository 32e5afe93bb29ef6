/** What other areas may use of the bookings. */
export { copyEmbedCode } from "./embed.ts";
