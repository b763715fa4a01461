/*
 * Checks that an injector throws at the labels it was armed with, lets others pass, and throws no
 * more after a reset.
 */
import { expect, it } from "vitest";
import { FaultInjectedError, FaultInjector } from "./fault-injector.ts";
import { FAULT_LABELS, type FaultLabel } from "./fault-labels.ts";

it("fails at the armed points, unknown ones too, until it is reset", () => {
  const injector = new FaultInjector();
  // Returns a function for `expect` to call. The cast lets labels through that the type doesn't
  // know.
  const pass = (label: string) => () => injector.maybeThrow(label as FaultLabel);
  injector.configure({ throwAt: [FAULT_LABELS.INDEX_WRITTEN, "write-path:unheard-of"] });
  expect(pass(FAULT_LABELS.INDEX_WRITTEN)).toThrow(new FaultInjectedError("write-path:index-written"));
  expect(pass("write-path:unheard-of")).toThrow("Fault injected at label: write-path:unheard-of");
  expect(pass(FAULT_LABELS.LOCK_ACQUIRED)).not.toThrow();
  injector.reset();
  expect(pass(FAULT_LABELS.INDEX_WRITTEN)).not.toThrow();
});
