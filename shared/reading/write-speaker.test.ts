/*
 * Runs the metadata of messages through readSpeaker and then writeSpeaker, and compares the
 * heading or the line of reactions with the expected text. The cases share one builder, whose
 * arguments fill the entity's properties, the original record and the processed data, since a fact
 * such as being an answer can stand in different ones of these.
 */
import { expect, it } from "vitest";
import { readSpeaker } from "./speaker.ts";
import { writeSpeaker } from "./write-speaker.ts";

const message = (properties: object, original: object = {}, processed_data: object = {}) => ({
  shape: ["chat", "turn", "message", "group"],
  entity: { type: "Message", subtype: "group", properties },
  processed_data,
  original,
});
const TEN = "2024-03-01 10:00";
/**
 * 24 characters and nine times 11 make 123, more than the 80 that a quotation keeps, so the
 * ellipsis must appear.
 */
const BOAT = `Shall we sell the boat? ${"It is old. ".repeat(9)}`;

it.each([
  ["the owner's words", message({ is_from_me: true, sender_name: "Ada" }), undefined, `User, ${TEN}`],
  [
    "what the owner passes on",
    message({ is_from_me: true, forwarded_from: "Carla" }),
    undefined,
    `Carla, forwarded by User, ${TEN}`,
  ],
  [
    "what comes from somebody unnamed",
    message({ sender_name: "Bob" }, { forwarded_from: null }),
    undefined,
    `Somebody, forwarded by Bob, ${TEN}`,
  ],
  [
    "an answer",
    message({ sender_name: "Carla" }, {}, { reply_to_uid: "1" }),
    "Sell\nit?",
    `Carla, ${TEN}, to “Sell it?”`,
  ],
  [
    "an answer to a long text",
    message({ sender_name: "Carla" }, { thread_originator_guid: "1" }),
    BOAT,
    `Carla, ${TEN}, to “${BOAT.slice(0, 80)}…”`,
  ],
  [
    "an answer to what isn't there",
    message({ sender_name: "Carla" }, {}, { reply_to_uid: "1" }),
    undefined,
    `Carla, ${TEN}, to an earlier message`,
  ],
  [
    "what nobody knows the sender of",
    message({ sender: "self", is_from_me: false }),
    undefined,
    `Somebody, ${TEN}`,
  ],
])("heads %s", (_what, metadata, answered, heading) => {
  const speaker = readSpeaker(metadata)!;
  expect(writeSpeaker(speaker, { owner: "User", times: [TEN], answered }).heading).toBe(heading);
});

it("tells who reacted how, as far as the source does", () => {
  // Both "liked" entries fall together under one sign, and "me" turns into the owner. Of three 🎉
  // one has a name, which leaves 2 more; without names, ❤ shows its count alone.
  const reactions = [
    { type: "liked", sender: "+44", senderName: "Carla" },
    { type: "liked", sender: "me" },
    { emoji: "🎉", count: 3, recent: [{ from: "Dan" }] },
    { emoji: "❤", count: 2 },
  ];
  const speaker = readSpeaker(message({ sender_name: "Bob" }, { reactions }))!;
  expect(writeSpeaker(speaker, { owner: "User" }).reactions).toBe(
    "Reactions: 👍 Carla, User; 🎉 Dan and 2 more; ❤ 2",
  );
});
