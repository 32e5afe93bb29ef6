import { join } from "node:path";
import tailwind from "@tailwindcss/vite";
import react from "@vitejs/plugin-react";
import { defineConfig, type Rolldown } from "vite";

type ChunkingContext = Rolldown.ChunkingContext;

export default defineConfig(({ mode }) => ({
  root: "renderer",
  base: "./",
  plugins: [react(), tailwind()],
  server: { fs: { allow: [".."] } },
  build: {
    outDir: "../dist",
    emptyOutDir: true,
    target: "esnext",
    chunkSizeWarningLimit: 2000,
    // The page's policy takes fonts from files only.
    assetsInlineLimit: 0,
    // In full, since the build and the development server look from different folders.
    rolldownOptions: {
      input: join(import.meta.dirname, `renderer/${mode === "gallery" ? "gallery" : "index"}.html`),
      // Each file takes its time, however small.
      output: {
        codeSplitting: {
          groups: [
            { name: neededBy("start", "app/main.tsx"), priority: 2 },
            { name: neededBy("home", "dashboard/home.tsx"), priority: 1 },
            { name: "shared", minShareCount: 20 },
          ],
        },
      },
    },
  },
}));

/** One file for all that a module can't begin without. The module itself may wait for others, which need that file. */
function neededBy(name: string, module: string) {
  const first = join(import.meta.dirname, "renderer", module);
  let needed: Set<string> | undefined;
  return (id: string, modules: ChunkingContext) => {
    needed ??= importsOf(first, modules);
    return needed.has(id) ? name : null;
  };
}

function importsOf(first: string, modules: ChunkingContext) {
  const found = new Set([first]);
  for (const id of found) {
    for (const next of modules.getModuleInfo(id)?.importedIds ?? []) found.add(next);
  }
  found.delete(first);
  return found;
}
