import { describe, expect, it } from "vitest";
import { RedactorRegistry } from "./redactor-registry.ts";

const fail = () => {
  throw new Error("broken");
};
const unreadable = Object.defineProperty({}, "path", { enumerable: true, get: fail });

describe("RedactorRegistry", () => {
  it("hides content, and keeps the ids and codes by which events are followed", () => {
    const redactors = new RedactorRegistry();
    const data = {
      grantId: "0d5c-1",
      threadId: "thread 7 about Ada",
      originalName: "taxes-2025.pdf",
      refs: { runId: "run-1", note: "Dear Ada" },
    };
    expect(redactors.applyForEvent({ eventType: "agent.attachment.sent", data })).toEqual({
      grantId: "0d5c-1",
      threadId: expect.stringContaining("[redacted:"),
      originalName: expect.stringContaining("[redacted:"),
      refs: { runId: "run-1", note: expect.stringContaining("[redacted:") },
    });
    expect(
      redactors.applyForEvent({
        eventType: "agent.runtime.sidecar.exit",
        data: {
          terminalState: "failed",
          failure: { exitCode: 1, stderr: "/home/ada/model.gguf: not found" },
        },
      }),
    ).toEqual({
      terminalState: "failed",
      failure: { exitCode: 1, stderr: expect.stringContaining("[redacted:") },
    });
    expect(redactors.applyForEvent({ eventType: "vault.opened", data })).toBe(data);
  });

  it("lets an action redact after the family has", () => {
    const redactors = new RedactorRegistry();
    redactors.register("note.add", fail);
    redactors.register("note.add", (data) => ({ ...(data as object), seen: true }));
    expect(redactors.size).toBe(1);
    const event = { eventType: "import.completed", data: { subject: "Hello", count: 3 } };
    const redacted = { subject: expect.stringContaining("[redacted:"), count: 3 };
    expect(redactors.applyForEvent({ ...event, actionId: "note.add" })).toEqual({ ...redacted, seen: true });
    redactors.register("note.add", fail);
    expect(redactors.applyForEvent({ ...event, actionId: "note.add" })).toEqual(redacted);
  });

  it("never stores an attachment that it could not redact", () => {
    const redactors = new RedactorRegistry();
    expect(redactors.applyForEvent({ eventType: "agent.attachment.sent", data: unreadable })).toEqual({
      redactionFailed: true,
      redaction: { attachmentPayload: "omitted" },
    });
    expect(redactors.applyForEvent({ eventType: "import.completed", data: unreadable })).toBe(unreadable);
  });

  it("hides what summaries quote", () => {
    const redactors = new RedactorRegistry();
    const summary = "Read ada@example.org";
    for (const eventType of ["import.completed", "agent.external.attachment.sent"]) {
      expect(redactors.redactSummaryForEvent(eventType, summary)).toContain("[redacted:contact");
    }
    expect(redactors.redactSummaryForEvent("local-utility.terminal", summary)).toBe(summary);
  });
});
