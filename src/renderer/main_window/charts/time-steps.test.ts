import { describe, expect, it } from "vitest";
import { gatherByTime } from "./time-steps.ts";

const at = (year: number, month: number, day: number, count = 1) => ({
  time: new Date(year, month - 1, day, 15).getTime(),
  values: { count },
});

describe("gatherByTime", () => {
  it("keeps the days on which nothing happened, also where the clocks change", () => {
    const { step, gathered } = gatherByTime([at(2025, 3, 31, 2), at(2025, 3, 28), at(2025, 3, 31, 3)]);
    expect(step).toBe("day");
    expect(gathered).toEqual([
      { time: new Date(2025, 2, 28).getTime(), values: { count: 1 } },
      { time: new Date(2025, 2, 29).getTime(), values: {} },
      { time: new Date(2025, 2, 30).getTime(), values: {} },
      { time: new Date(2025, 2, 31).getTime(), values: { count: 5 } },
    ]);
  });

  it.each([
    [at(2025, 3, 20), "week", 12],
    [at(2026, 1, 1), "week", 53],
    [at(2029, 6, 1), "month", 54],
    [at(2045, 1, 1), "year", 21],
  ])("takes longer steps for longer times", (last, step, length) => {
    const result = gatherByTime([at(2025, 1, 1), last]);
    expect(result).toMatchObject({ step, gathered: { length } });
    const sum = result.gathered.reduce((total, { values }) => total + (values.count ?? 0), 0);
    expect(sum).toBe(2);
  });

  it("is no finer than what is known", () => {
    const result = gatherByTime([at(2025, 1, 1), at(2025, 3, 1)], "month");
    expect(result).toMatchObject({ step: "month", gathered: { length: 3 } });
  });

  it("has nothing to show for nothing", () => expect(gatherByTime([]).gathered).toEqual([]));
});
