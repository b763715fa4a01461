import { expect, it } from "vitest";
import { parseProjectionMetadata } from "./projection-metadata.ts";
import { isOfUnknownRole, writeTurn } from "./turn-role.ts";

const message = (kind: string, properties: object = {}, processed_data: object = {}) => ({
  shape: ["chat", "turn", "message", kind],
  processed_data,
  entity: { type: "Message", subtype: kind, properties },
});

it.each([
  ["by name", message("group", { sender_name: "ann  lee", sender: "user12" }), "ann lee"],
  ["by number, in no address book", message("group", { sender: "447700900112" }), "447700900112"],
  ["by address", message("direct", { sender: "bo@a.example" }), "bo@a.example"],
  ["the owner of the vault", message("direct", { sender_name: "Ada", is_from_me: true }), "You"],
  ["the owner, to an assistant", message("user"), "User"],
  ["nobody known", message("direct"), "Unknown"],
  ["an assistant", message("assistant"), "Assistant"],
  ["in a recording", { processed_data: { speaker: "bo" } }, "bo"],
  ["no turn", {}, undefined],
])("tells who speaks: %s", (_what, metadata, expected) => {
  const turn = parseProjectionMetadata(JSON.stringify(metadata));
  expect(isOfUnknownRole(turn) ? undefined : writeTurn(turn).name).toBe(expected);
});
