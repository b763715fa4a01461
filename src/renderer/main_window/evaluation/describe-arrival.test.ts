/*
 * Pins down the sentence and the flaw mark for each mix of found, arrived and copies, including
 * counts that are unknown.
 */
import { expect, it } from "vitest";
import { describeArrival } from "./describe-arrival.ts";

const CHATS = ["chat", "chats"] as const;

// The rows with 1,200 found are 2 short: one copy can't explain that and it stays a flaw, while 12
// copies can. More arrived than found, as 4 of 1, counts as complete.
it.each([
  [{ found: 93, arrived: 93 }, "All 93 chats arrived.", false],
  [{ found: 1, arrived: 4 }, "The chat arrived.", false],
  [{ found: 1200, arrived: 1198 }, "1,198 of 1,200 chats arrived.", true],
  [{ found: 1200, arrived: 1198, copies: 1 }, "1,198 of 1,200 chats arrived.", true],
  [
    { found: 1200, arrived: 1198, copies: 12 },
    "1,198 chats arrived. What the source held more than once is kept once.",
    false,
  ],
  [{ found: 7, arrived: 0 }, "None of the 7 chats arrived.", true],
  [{ found: 1, arrived: 0 }, "The chat did not arrive.", true],
  [{ found: 0 }, "The source held no chats.", false],
  [{ found: 1 }, "1 chat was found in the source.", false],
  [{ arrived: 1 }, "1 chat arrived.", false],
])("tells of %j", (arrival, text, isFlaw) => {
  expect(describeArrival(arrival, CHATS)).toEqual({ text, isFlaw });
});
