import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { WorkspaceFoldCoordinator } from "./workspace-fold-coordinator.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

function startFolds() {
  const submitReconcile = vi.fn(async (_request: object) => true);
  const noteFolded = vi.fn(async () => {});
  const folds = new WorkspaceFoldCoordinator({
    loadWorkspace: async (id) => ({ vaultId: "vault", rootPath: `/${id}`, createdAt: 1, manifestHash: id }),
    seatAndResolveRegion: async ({ projectId }) => ({ datastoreGuid: "guid", rootId: Number(projectId) }),
    submitReconcile,
    noteFolded,
  });
  const listFolded = () =>
    submitReconcile.mock.calls.map(([request]) => (request as { source: { path: string } }).source.path);
  return { folds, listFolded, noteFolded, submitReconcile };
}

it("carries over what several writes have changed once they have paused, project by project", async () => {
  const { folds, listFolded, submitReconcile } = startFolds();
  for (const id of ["one", "two", "three"]) {
    folds.signal("vault", "7", id);
    await vi.advanceTimersByTimeAsync(1900);
  }
  folds.signal("vault", "8", "other");
  expect(listFolded()).toEqual([]);
  await vi.advanceTimersByTimeAsync(2000);
  expect(listFolded()).toEqual(["/three", "/other"]);
  expect(submitReconcile).toHaveBeenCalledWith({
    vaultId: "vault",
    datasourceName: "filesystem",
    datastoreId: "guid",
    regionScope: { rootId: 7 },
    source: { type: "directory", path: "/three" },
  });
});

it("carries over once more what was written meanwhile, also after a failure", async () => {
  const { folds, listFolded, noteFolded, submitReconcile } = startFolds();
  const { promise, reject } = Promise.withResolvers<boolean>();
  submitReconcile.mockReturnValueOnce(promise);
  folds.signal("vault", "7", "one");
  await vi.advanceTimersByTimeAsync(2000);
  for (const id of ["two", "three"]) {
    folds.signal("vault", "7", id);
    await vi.advanceTimersByTimeAsync(5000);
  }
  expect(listFolded()).toEqual(["/one"]);
  reject(new Error("The disk is full"));
  await vi.advanceTimersByTimeAsync(10_000);
  expect(listFolded()).toEqual(["/one", "/three"]);
  expect(noteFolded.mock.calls).toEqual([["three", "three"]]);
});

it("carries over at once what is about to go, after what is under way, and not for long", async () => {
  const { folds, listFolded, submitReconcile } = startFolds();
  const project = { vaultId: "vault", projectId: "7" };
  const { promise, resolve } = Promise.withResolvers<boolean>();
  submitReconcile.mockReturnValueOnce(promise);
  void folds.flush("vault", "7", "one");
  const isCarried = folds.carryOver(project, "one", async () => listFolded().length < 2);
  await folds.carryOver(project, "one", async () => false);
  expect(listFolded()).toEqual(["/one"]);
  resolve(true);
  await isCarried;
  expect(listFolded()).toEqual(["/one", "/one"]);

  // The vault may have passed the file over.
  await expect(folds.carryOver(project, "one", async () => true)).rejects.toThrow("could not be carried");

  submitReconcile.mockReturnValueOnce(new Promise(() => {}));
  const failure = expect(folds.carryOver(project, "one", async () => true)).rejects.toThrow("busy");
  await vi.advanceTimersByTimeAsync(30_000);
  await failure;
});

it("does nothing any more after its end", async () => {
  const { folds, listFolded } = startFolds();
  folds.signal("vault", "7", "one");
  folds.dispose();
  folds.signal("vault", "7", "two");
  await folds.flush("vault", "7", "three");
  await vi.runAllTimersAsync();
  expect(listFolded()).toEqual([]);
});
