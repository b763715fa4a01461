import { afterEach, expect, it, vi } from "vitest";
import { describeAppointment } from "./describe-appointment.ts";

afterEach(() => vi.unstubAllEnvs());

it("an appointment in the evening is on the day on which its user goes there", () => {
  vi.stubEnv("TZ", "America/Los_Angeles");
  const start = "2024-06-21T00:00:00.000Z";
  const describe = (details: object) => {
    const properties = { start_datetime: start, ...details };
    return describeAppointment({ entity: { type: "Event", properties }, original: { start } });
  };
  expect(describe({})).toMatchObject({
    start: "2024-06-20 17:00",
    time: [expect.stringMatching(/^When: Thu, 20 June 2024 at 17:00/)],
  });
  expect(describe({ is_all_day: true, end_datetime: "2024-06-23T00:00:00.000Z" })).toMatchObject({
    start: "2024-06-21",
    time: [expect.stringMatching(/^When: Fri, 21\sJune\s–\sSat, 22 June 2024$/)],
  });
});

it("an appointment whose date can’t be read has none", () => {
  const properties = { start_datetime: new Date(0).toISOString(), location: "Town hall" };
  const original = { start: "2024-01-15T10:00:00.000Z" };
  expect(describeAppointment({ entity: { type: "Event", properties }, original })).toMatchObject({
    start: undefined,
    details: ["Where: Town hall"],
  });
});
