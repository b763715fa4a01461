import { describe, expect, it, vi } from "vitest";
import { CancellationToken } from "./cancellation-token.ts";

describe("a cancellation", () => {
  it("happens once, with the first reason", () => {
    const token = new CancellationToken();
    const listener = vi.fn();
    token.onCancel(listener);
    token.throwIfCancelled();
    token.cancel("enough");
    token.cancel("again");
    expect(listener.mock.calls).toEqual([["enough"]]);
    expect(() => token.throwIfCancelled()).toThrow(
      expect.objectContaining({ code: "CANCELLED", message: "enough" }),
    );
  });

  it.each([
    [undefined, "Operation cancelled"],
    ["", ""],
  ])("for the reason %j says %j", (reason, message) => {
    const token = new CancellationToken();
    token.cancel(reason);
    expect(() => token.throwIfCancelled()).toThrow(expect.objectContaining({ message }));
  });

  it("reaches a late listener at once, whatever that does", () => {
    const token = new CancellationToken();
    token.cancel("enough");
    const listener = vi.fn(() => {
      throw new Error("broken");
    });
    token.onCancel(listener)();
    expect(listener.mock.calls).toEqual([["enough"]]);
  });

  it("calls a listener once for each registration that was not taken back", () => {
    const token = new CancellationToken();
    const listener = vi.fn();
    const takeBack = token.onCancel(listener);
    token.onCancel(listener);
    token.onCancel(listener);
    takeBack();
    takeBack();
    token.cancel();
    expect(listener).toHaveBeenCalledTimes(2);
  });
});
