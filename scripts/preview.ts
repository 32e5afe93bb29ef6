// `npm run preview` shows the interface with example data in any browser, without the program behind it.
import { createServer } from "vite";

const server = await createServer();
await server.listen();
console.log(`Open ${server.resolvedUrls?.local[0]} in a browser. Ctrl+C ends it.`);
