import { defineConfig } from "vitest/config";

export default defineConfig({
  test: {
    include: ["**/*.test.{ts,tsx}"],
    exclude: ["node_modules/**", "dist/**"],
    pool: "threads",
    silent: "passed-only",
    restoreMocks: true,
    testTimeout: 60_000,
    hookTimeout: 60_000,
    // Beside other tests a browser takes its time.
    expect: { poll: { timeout: 20_000 } },
  },
});
