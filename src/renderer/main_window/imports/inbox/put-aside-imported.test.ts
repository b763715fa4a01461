/*
 * Checks that an archive with two exports leaves the inbox list only when both are imported. The
 * bridge, the queries and the draft are mocked, and the calls of `runAction` are what counts.
 */
import { expect, it, vi } from "vitest";
import type { ImportRun } from "../import-run.ts";
import { putAsideImported } from "./put-aside-imported.ts";

/**
 * `vi.mock` is moved above the imports, so the function that its factory uses has to be created in
 * `vi.hoisted`.
 */
const { runAction } = vi.hoisted(() => ({ runAction: vi.fn() }));

vi.mock("../../bridge/run-action.ts", () => ({ runAction }));
vi.mock("../../bridge/bridge.ts", () => ({ bridge: {} }));
vi.mock("../../queries/query-client.ts", () => ({ queryClient: { invalidateQueries: vi.fn() } }));
vi.mock("../several/several-draft.ts", () => ({ severalStore: { value: { rows: [] } } }));

const toRun = (importId: string, state: ImportRun["state"]): ImportRun => ({
  importId,
  vaultId: "v",
  operation: "import",
  state,
  datastoreName: importId,
  datasourceName: "mbox",
  source: `/inbox/All.zip/${importId}`,
  startedAt: 1,
  heardAt: 1,
});

it.each([
  ["completed", 1],
  ["running", 0],
  ["failed", 0],
] as const)("takes an archive off the list when its other import is %s (%i)", async (state, count) => {
  const entry = { rowId: 7, path: "/inbox/All.zip", status: "unsupported" };
  // No run reads "Other.zip", so a second dismissal would show that too much was taken off.
  runAction.mockReset().mockResolvedValue({ entries: [entry, { ...entry, path: "/inbox/Other.zip" }] });
  const done = toRun("Club.mbox", "completed");
  await putAsideImported([done], [done, toRun("Old.mbox", state)]);
  const dismissals = runAction.mock.calls.filter(([action]) => action === "inbox.dismiss");
  expect(dismissals).toEqual(Array(count).fill(["inbox.dismiss", { vaultId: "v", rowId: 7 }]));
});
