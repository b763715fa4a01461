import { beforeEach, expect, it, vi } from "vitest";
import { ProgressPace } from "./progress-pace.ts";

beforeEach(() => {
  vi.useFakeTimers();
  return () => void vi.useRealTimers();
});

it("passes on four reports a second, every new stage at once and the last report", () => {
  const told: string[] = [];
  const pace = new ProgressPace<{ stage: string; count: number }>(({ stage, count }) =>
    told.push(`${stage} ${count}`),
  );
  for (let count = 0; count < 1000; count += 1) {
    pace.report({ stage: "write", count });
    vi.advanceTimersByTime(1);
  }
  expect(told).toEqual(["write 0", "write 249", "write 499", "write 749", "write 999"]);
  pace.report({ stage: "clean", count: 1 });
  expect(told.at(-1)).toBe("clean 1");
  pace.report({ stage: "clean", count: 2 });
  pace.end();
  expect(told.at(-1)).toBe("clean 2");
  vi.runAllTimers();
  expect(told).toHaveLength(7);
});
