/** The account service as one file, which Node loads in half the time that its hundreds of modules take. */
import { dirname } from "node:path";
import { pathToFileURL } from "node:url";
import { defineConfig, type Plugin } from "vite";

export default defineConfig({
  plugins: [ownPlaces()],
  // The libraries that each start needs. Others stay where they are, and may look for files beside them.
  ssr: { noExternal: ["@hono/node-server", "hono", "jose", "libphonenumber-js", "zod"] },
  build: {
    ssr: "service/index.ts",
    target: "esnext",
    minify: false,
    // Errors name the places in the sources, whose text they don't need.
    sourcemap: true,
    rolldownOptions: {
      output: {
        codeSplitting: false,
        entryFileNames: "service.mjs",
        sourcemapExcludeSources: true,
      },
    },
  },
});

/** Modules go on finding what lies beside their sources. */
function ownPlaces(): Plugin {
  return {
    name: "own-places",
    enforce: "pre",
    transform: {
      filter: { code: /import\.meta\.(dirname|url)/ },
      handler: (code, id) => ({
        code: code
          .replaceAll("import.meta.dirname", JSON.stringify(dirname(id)))
          .replaceAll("import.meta.url", JSON.stringify(pathToFileURL(id).href)),
        map: null,
      }),
    },
  };
}
