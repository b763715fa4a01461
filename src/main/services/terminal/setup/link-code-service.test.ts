import { afterEach, expect, it, vi } from "vitest";
import { LinkCodeService } from "./link-code-service.ts";

const random = vi.hoisted(() => ({ next: 4271 }));
vi.mock("node:crypto", async (original) => ({
  ...(await original<typeof import("node:crypto")>()),
  randomInt: () => random.next,
}));

afterEach(() => {
  vi.useRealTimers();
});

it("links whoever sends all six digits, once, and forgets the link with the next code", () => {
  const codes = new LinkCodeService();
  expect(codes.generate().code).toBe("004271");
  expect(codes.validate("4271", 7, "7")).toEqual({
    valid: false,
    reason: "Invalid code. 4 attempts remaining.",
  });
  expect(codes.validate("004271", 7, "7")).toEqual({ valid: true, userId: 7, chatId: "7" });
  expect(codes.getStatus()).toEqual({
    hasActiveCode: false,
    expiresAt: null,
    attemptsRemaining: 0,
    linked: true,
    linkedUserId: 7,
    linkedChatId: "7",
  });
  expect(codes.validate("004271", 8, "8")).toMatchObject({ valid: false });

  codes.generate();
  expect(codes.getStatus()).toMatchObject({ hasActiveCode: true, attemptsRemaining: 5, linked: false });
});

it("refuses a code after too many guesses, whoever made them, and after its time", () => {
  vi.useFakeTimers();
  const codes = new LinkCodeService({ ttlMs: 1_000, maxAttempts: 3 });
  const { code } = codes.generate();
  const guess = (submitted: string, userId = 7) => codes.validate(submitted, userId, String(userId));
  expect([guess("1"), guess("2", 8), guess("3"), guess(code)]).toMatchObject([
    { reason: "Invalid code. 2 attempts remaining." },
    { reason: "Invalid code. 1 attempt remaining." },
    { reason: "Too many failed attempts. Please generate a new code from the Kestrune app." },
    { reason: "No active link code. Please generate one from the Kestrune app." },
  ]);

  codes.generate();
  vi.advanceTimersByTime(1_001);
  expect(codes.getStatus()).toMatchObject({ hasActiveCode: false, expiresAt: null });
  expect([guess(code), guess(code)]).toMatchObject([
    { reason: "Link code has expired. Please generate a new one from the Kestrune app." },
    { reason: "No active link code. Please generate one from the Kestrune app." },
  ]);
});
