import { defineConfig } from "vitest/config";

const OUTSIDE = ["node_modules/**", "dist/**"];
const BROWSER_TESTS = "**/*.browser.test.{ts,tsx}";
/** They run in Toronto, whose clocks go forward on 14 March 2027 at 2:00, and back on 7 November. */
const ZONE_TESTS = "**/*.zone.test.ts";

export default defineConfig({
  test: {
    silent: "passed-only",
    restoreMocks: true,
    // These only end what hangs: on a busy machine a whole program may take a minute to start.
    testTimeout: 300_000,
    hookTimeout: 300_000,
    expect: { poll: { timeout: 60_000 } },
    projects: [
      {
        extends: true,
        test: {
          name: "node",
          include: ["**/*.test.{ts,tsx}"],
          exclude: [...OUTSIDE, BROWSER_TESTS, ZONE_TESTS],
          pool: "threads",
        },
      },
      {
        extends: true,
        test: {
          name: "zone",
          include: [ZONE_TESTS],
          exclude: OUTSIDE,
          // Threads have the time zone of their process.
          pool: "forks",
          env: { TZ: "America/Toronto" },
        },
      },
      {
        extends: true,
        test: {
          name: "browser",
          include: [BROWSER_TESTS],
          exclude: OUTSIDE,
          // One process runs many files, and its browser with them (renderer/testing/browser.ts).
          pool: "forks",
          isolate: false,
        },
      },
    ],
  },
});
