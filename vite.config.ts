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
    rolldownOptions: { input: `renderer/${mode === "gallery" ? "gallery" : "index"}.html` },
  },
}));
