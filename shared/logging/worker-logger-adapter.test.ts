/*
 * Exercises the worker logger through its public methods: which records the buffer keeps, when
 * they go live or to standard error, and what becomes of their attributes. Standard error is
 * replaced for each test, so nothing is printed and the calls can be counted.
 */
import { afterEach, beforeEach, describe, expect, it, type MockInstance, vi } from "vitest";
import { WorkerLoggerAdapter } from "./worker-logger-adapter.ts";

let stderr: MockInstance;

beforeEach(() => {
  stderr = vi.spyOn(process.stderr, "write").mockReturnValue(true);
});

afterEach(() => vi.restoreAllMocks());

describe("WorkerLoggerAdapter", () => {
  it("keeps the latest thousand records until they are flushed", () => {
    const logger = WorkerLoggerAdapter.getLogger("kestrune.worker.parse", { workerId: "t1" });
    // Makes 1001 calls, one more than the default limit, so "call 0" is dropped and "call 1" comes
    // first.
    for (let call = 0; call <= 1000; call++) logger.info(`call ${call}`);
    const records = logger.flush();
    expect(records).toHaveLength(1000);
    expect(records[0]).toEqual({
      timestamp: expect.any(String),
      level: "info",
      message: "call 1",
      loggerName: "kestrune.worker.parse",
      workerId: "t1",
    });
    expect(logger.flush()).toEqual([]);
  });

  it("keeps only what could not be delivered live", () => {
    // Only the first call throws. "lost" therefore stays in the buffer, while the second warning
    // counts as delivered and is left out by flush.
    const onRecord = vi.fn().mockImplementationOnce(() => {
      throw new Error("port closed");
    });
    const logger = WorkerLoggerAdapter.getLogger("w", { streamLevels: ["warn"], onRecord });
    logger.warn("lost");
    logger.warn("delivered");
    logger.info("not live");
    expect(logger.flush().map(({ message }) => message)).toEqual(["lost", "not live"]);
    expect(onRecord).toHaveBeenCalledTimes(2);
  });

  it("writes errors at once to standard error, even about a cycle", () => {
    const logger = WorkerLoggerAdapter.getLogger("w");
    const task: Record<string, unknown> = {};
    // A cycle of plain objects can be cloned, so sanitizing leaves it in place and toJsonText has
    // to cut it. Otherwise JSON.stringify would throw, the logger would swallow that, and no write
    // would be counted.
    task.self = task;
    logger.info("quiet");
    logger.error("loud", { task });
    expect(stderr).toHaveBeenCalledTimes(1);
    expect(JSON.parse(stderr.mock.calls[0]?.[0])).toMatchObject({ message: "loud" });
  });

  it("makes attributes fit for another thread", () => {
    const cyclic: Record<string, unknown> = { run: function start() {} };
    // The function in this object makes it impossible to clone, so it is converted member by
    // member and the cycle becomes a marker. The object named plain can be cloned and keeps its
    // Date and Set.
    cyclic.self = cyclic;
    const plain = { when: new Date(0), tags: new Set([1]) };
    const logger = WorkerLoggerAdapter.getLogger("w");
    logger.debug("all kinds", {
      size: 10n,
      run: () => {},
      map: new Map<unknown, unknown>([[1, () => {}]]),
      set: new Set([1, Symbol("s")]),
      error: new TypeError("bad"),
      cyclic,
      plain,
    });
    const attributes = logger.flush()[0]?.attributes;
    expect(attributes).toEqual({
      size: "10",
      run: "[Function run]",
      map: { 1: "[Function anonymous]" },
      set: [1, "Symbol(s)"],
      error: expect.objectContaining({ message: "bad", type: "TypeError" }),
      cyclic: { run: "[Function start]", self: "[Circular Object]" },
      plain,
    });
    expect(() => structuredClone(attributes)).not.toThrow();
  });
});
