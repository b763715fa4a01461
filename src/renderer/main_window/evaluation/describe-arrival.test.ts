import { expect, it } from "vitest";
import { describeArrival } from "./describe-arrival.ts";

const CHATS = ["chat", "chats"] as const;

it.each([
  [93, 93, "All 93 chats arrived.", false],
  [1, 4, "The chat arrived.", false],
  [1200, 1198, "1,198 of 1,200 chats arrived.", true],
  [0, undefined, "The source held no chats.", false],
  [12, undefined, "12 chats were found in the source.", false],
  [undefined, 1, "1 chat arrived.", false],
])("tells of %s found and %s arrived", (found, arrived, text, isFlaw) => {
  expect(describeArrival(found, arrived, CHATS)).toEqual({ text, isFlaw });
});
