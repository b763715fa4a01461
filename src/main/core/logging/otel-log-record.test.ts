/*
 * Checks formatOtelRecord through the JSON text it attaches, which is what a reader of the log
 * would get.
 */
import { describe, expect, it, vi } from "vitest";
import type { LogEntry } from "./log-transport.ts";
import { formatOtelRecord, type OtelLogRecord } from "./otel-log-record.ts";

function recordOf(entry: Partial<LogEntry>): OtelLogRecord {
  // Leaves timestamp out unless a test gives one, in which case the formatter puts in the current
  // time.
  const whole: LogEntry = { level: "info", message: "m", attributes: {}, ...entry };
  formatOtelRecord(whole, { serviceName: "kestrune" });
  // Going through JSON drops undefined values. If no text was attached, parsing throws and the
  // test fails.
  return JSON.parse(whole.text ?? "");
}

describe("formatOtelRecord", () => {
  it("says who logged what, and leaves out what it does not know", () => {
    // Keeps host.name, which would vary by machine, out of the expected resource.
    vi.stubEnv("HOSTNAME", "");
    expect(recordOf({ timestamp: "2024-05-01T10:00:00.000Z", level: "verbose" })).toEqual({
      timestamp: "2024-05-01T10:00:00.000Z",
      severityNumber: 5,
      severityText: "DEBUG",
      body: "m",
      resource: { attributes: { "service.name": "kestrune", "process.pid": process.pid } },
    });
    vi.unstubAllEnvs();
  });

  // A textual code yields no attribute, a lineno of 0 is left out, and when only trace fields are
  // given the attributes key is missing altogether.
  it.each([
    [{ error: "text" }, { error: "text" }],
    [{ code: "ENOENT", rows: 3 }, { rows: 3 }],
    [
      { code: { namespace: "exception", function: "f", lineno: 0 } },
      { "code.namespace": "exception", "code.function": "f" },
    ],
    [{ traceId: 12, spanId: "" }, undefined],
  ])("turns the fields %j into the attributes %j", (fields, attributes) => {
    expect(recordOf({ attributes: fields }).attributes).toEqual(attributes);
  });

  it("tells an exception's type, message and stack", () => {
    const error = new RangeError("too far");
    expect(recordOf({ attributes: { error } }).attributes).toEqual({
      "exception.type": "RangeError",
      "exception.message": "too far",
      "exception.stacktrace": error.stack,
    });
  });

  it("lifts the trace to the top as text", () => {
    expect(recordOf({ attributes: { traceId: 12 } }).traceId).toBe("12");
  });
});
