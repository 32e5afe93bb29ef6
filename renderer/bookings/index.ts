export { copyEmbedCode } from "./embed.ts";
