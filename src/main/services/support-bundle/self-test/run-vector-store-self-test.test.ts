import { readdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, it, onTestFinished, vi } from "vitest";
import { tempFolder } from "../../../database/testing/temp-infrastructure.ts";
import { loadLance } from "../../vectors/lancedb/lance-library.ts";
import { runVectorStoreSelfTest } from "./run-vector-store-self-test.ts";
import { type TrialOptions, tryVectorDatabase } from "./try-vector-database.ts";

const selfTest = (options: TrialOptions) =>
  runVectorStoreSelfTest({
    scratchRoot: tempFolder(),
    tryDatabase: (folder) => tryVectorDatabase(folder, options),
  });

it("goes through all that the vector database has to do", async () => {
  const scratchRoot = tempFolder();
  const { ok, lancedb, steps } = await runVectorStoreSelfTest({ scratchRoot });
  expect(steps.map(({ step, ok, detail }) => [step, ok, detail])).toEqual([
    ["load", true, expect.stringMatching(/^lancedb \d+\.\d+\.\d+ \(@lancedb\/lancedb-/)],
    ["connect", true, expect.stringContaining("lancedb-selftest-")],
    ["create", true, "5 rows, dim 8"],
    ["query", true, expect.stringMatching(/^returned ids \[0,\d,\d\], expected nearest 0$/)],
    ["update", true, "row 1 updated"],
    ["delete", true, "rows 5 -> 4"],
    ["persist", true, "reopened, 4 rows"],
  ]);
  expect({ ok, loaded: lancedb.loaded }).toEqual({ ok: true, loaded: true });
  expect(readdirSync(scratchRoot)).toEqual([]);
});

it("outlives a native library that ends its process", async () => {
  const scratchRoot = tempFolder();
  const script = join(scratchRoot, "crash.cjs");
  writeFileSync(script, 'process.kill(process.pid, "SIGILL")');
  vi.stubEnv("NODE_OPTIONS", `--require=${script}`);
  onTestFinished(() => void vi.unstubAllEnvs());
  const { steps } = await runVectorStoreSelfTest({ scratchRoot });
  expect(steps).toMatchObject([
    { step: "load", ok: false, error: "the vector database ended its process with SIGILL" },
  ]);
});

it("reports a module that can't be loaded", async () => {
  const loadModule = () => Promise.reject(new Error("invalid ELF header"));
  expect(await selfTest({ loadModule })).toMatchObject({
    ok: false,
    summary: "failed: load",
    lancedb: { loaded: false },
    steps: [{ step: "load", ok: false, error: "invalid ELF header" }],
  });
});

it("doesn't wait for a database that hangs, and goes on where a step fails", async () => {
  const hanging = { connect: () => new Promise<never>(() => {}) };
  const { steps } = await selfTest({ stepTimeoutMs: 20, loadModule: async () => hanging });
  expect(steps.at(-1)).toMatchObject({ step: "connect", ok: false, error: "timed out after 20ms" });

  const { connect } = await loadLance();
  const withoutSearch: typeof connect = async (...address: unknown[]) => {
    const connection = await connect(address[0] as string);
    const createTable = connection.createTable.bind(connection) as (...rest: unknown[]) => Promise<object>;
    return Object.assign(connection, {
      createTable: async (...rest: unknown[]) =>
        Object.assign(await createTable(...rest), {
          vectorSearch: () => {
            throw new Error("no index");
          },
        }),
    }) as never;
  };
  const report = await selfTest({ loadModule: async () => ({ connect: withoutSearch }) });
  expect(report.summary).toBe("failed: query");
  expect(report.steps).toHaveLength(7);
});
