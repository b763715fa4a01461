import { expect, it } from "vitest";
import { evaluateScheduleCadence } from "./schedule-times.ts";

const HOUR_MS = 3_600_000;

it.each([
  ["0 9 * * *", "ok", 24 * HOUR_MS],
  ["0 9 * * 1", "ok", 7 * 24 * HOUR_MS],
  ["*/15 * * * *", "ok", HOUR_MS / 4],
  ["0,5 9 * * *", "rejected", HOUR_MS / 12],
  ["61 * * * *", "invalid-cron", undefined],
  ["2999-01-01T00:00:00", "invalid-cron", undefined],
])("finds the shortest time between two runs of %s", (cronExpression, kind, effectiveIntervalMs) => {
  const cadence = evaluateScheduleCadence({ cronExpression, timezone: "UTC" });
  expect(cadence).toMatchObject({ kind, ...(effectiveIntervalMs && { effectiveIntervalMs }) });
});
