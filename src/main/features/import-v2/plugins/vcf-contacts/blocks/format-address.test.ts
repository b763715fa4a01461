/*
 * Checks how addresses are written, from the text of a card through the parser to the finished
 * line.
 */
import { expect, it } from "vitest";
import { parseVcfContent } from "../parser/parse-vcf-content.ts";
import { formatAddress } from "./format-address.ts";

// The parts are box, second line, street, locality, region, postal code and country. An escaped
// comma belongs to the part that it stands in.
it.each([
  [";;1 Main St;New York;New York;10001;USA", "1 Main St, New York, New York, 10001, USA"],
  ["12;Flat 4;1 Main St;London", "P.O. Box 12, 1 Main St, Flat 4, London"],
  [";4;4 Main St;London", "4 Main St, 4, London"],
  ["Postfach 7;;;Bonn", "Postfach 7, Bonn"],
  ["12;;P.O. Box 12;London", "P.O. Box 12, London"],
  [";Flat 4;1 Main St\\, Flat 4;London", "1 Main St, Flat 4, London"],
  [";London House;House Street 3;London", "House Street 3, London House, London"],
  [";1 Main St\\n12345 Rome;1 Main St;Rome;;12345", "1 Main St, Rome, 12345"],
  ["9;1 Main St\\, Flat 4\\, Rome;1 Main St;Rome", "P.O. Box 9, 1 Main St, Flat 4, Rome"],
  [";1 Main St\\, Rome", "1 Main St, Rome"],
])("writes the address %j", (value, formatted) => {
  // Each card has exactly one address, so both assertions hold.
  const [contact] = parseVcfContent(`BEGIN:VCARD\nADR:${value}\nEND:VCARD`).contacts;
  expect(formatAddress(contact!.addresses[0]!)).toBe(formatted);
});
