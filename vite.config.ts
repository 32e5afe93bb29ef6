import { join } from "node:path";
import tailwind from "@tailwindcss/vite";
import react from "@vitejs/plugin-react";
import { defineConfig } from "vite";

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
      // Each file takes its time, however small: what most pages share comes in one.
      output: { codeSplitting: { groups: [{ name: "shared", minShareCount: 20 }] } },
    },
  },
}));
