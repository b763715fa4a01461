import { expect, it, vi } from "vitest";
import { remembered } from "./remembered.ts";

const send = vi.hoisted(() => vi.fn());

vi.mock("./bridge.ts", () => ({ bridge: { send } }));

it("holds what the browser has no room for, and says so in the log", () => {
  const setItem = () => {
    throw new DOMException("Setting the value exceeded the quota.", "QuotaExceededError");
  };
  vi.stubGlobal("localStorage", { getItem: () => "1", setItem });
  const width = remembered("width", 0);
  width.set(2);
  expect(width.value).toBe(2);
  expect(send).toHaveBeenCalledOnce();
});
