import { defineConfig } from "vitest/config";

// What waits for other processes can fail on a busy machine. A fault fails twice.
const retry = 1;

export default defineConfig({
  test: {
    silent: "passed-only",
    projects: [
      {
        test: {
          name: "unit",
          include: ["src/**/*.test.ts", "shared/**/*.test.ts"],
          setupFiles: ["tests/support/capture-logs.ts"],
          environment: "node",
          retry,
          // Many tests start processes, which takes its time on a busy machine.
          testTimeout: 60_000,
          hookTimeout: 60_000,
          sequence: { groupOrder: 0 },
          // As in the application: threads share compiled WebAssembly, and letting go of it can end the process.
          execArgv: ["--no-wasm-code-gc"],
        },
      },
      {
        test: {
          name: "end-to-end",
          include: ["tests/**/*.test.ts"],
          // They drive what a user starts.
          globalSetup: ["scripts/build.mjs"],
          environment: "node",
          retry,
          testTimeout: 60_000,
          hookTimeout: 60_000,
          sequence: { groupOrder: 1 },
          // Each file starts real browsers: more at once only slow each other down.
          maxWorkers: 3,
        },
      },
    ],
  },
});
