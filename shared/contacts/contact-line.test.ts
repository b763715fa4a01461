import { expect, it } from "vitest";
import { readContactLine, writeContactLine } from "./contact-line.ts";

const lineOf = (kind: string, normalized: object) => ({
  shape: ["list", "item", "contact-detail", kind],
  normalized,
});

it.each([
  ["phone", { number: "1", label: "cell" }, { label: "Mobile", value: "1", address: null }],
  ["email", { email: "a@b.c", label: "other" }, { label: "Mail", value: "a@b.c", address: "mailto:a@b.c" }],
  [
    "email",
    { email: "a@b.c", label: "__proto__" },
    { label: "__proto__", value: "a@b.c", address: "mailto:a@b.c" },
  ],
  ["url", { url: "b.c" }, { label: "Website", value: "b.c", address: "https://b.c" }],
  ["url", { url: "javascript:1" }, { label: "Website", value: "javascript:1", address: "javascript:1" }],
  [
    "birthday",
    { date: "--0203" },
    { label: "Birthday", value: expect.stringMatching(/^(?=.*3)(?!.*\d{4})/), address: null },
  ],
  [
    "birthday",
    { date: "19850412" },
    { label: "Birthday", value: expect.stringMatching(/^(?=.*12).*1985/), address: null },
  ],
  [
    "date",
    { date: "2010-06-12", label: "anniversary" },
    { label: "Anniversary", value: expect.stringMatching(/^(?=.*12).*2010/), address: null },
  ],
  ["birthday", { date: "in May" }, { label: "Birthday", value: "in May", address: null }],
  ["related", { name: "Ann", label: "spouse" }, { label: "Spouse", value: "Ann", address: null }],
  ["social", { platform: "impp", username: "skype:ann" }, { label: "Skype", value: "ann", address: null }],
  ["social", { platform: "impp", username: "ann" }, { label: "Chat", value: "ann", address: null }],
  ["social", { platform: "icq", username: "12" }, { label: "ICQ", value: "12", address: null }],
  [
    "social",
    { platform: "twitter", username: "ann", url: "https://b.c/ann" },
    { label: "Twitter", value: "ann", address: "https://b.c/ann" },
  ],
  ["group", { group: "item1" }, null],
])("writes a contact’s %s %j", (kind, normalized, expected) => {
  const line = readContactLine(lineOf(kind, normalized));
  expect(line).toEqual(expected && { isAtTop: false, ...expected });
});

it.each([
  ["birthday", { date: "1985-04-12" }, "Birthday: 12 April 1985"],
  ["nickname", { nickname: "Annie" }, "Nickname: Annie"],
  ["phonetic-name", { phonetic_name: "En" }, "Phonetic name: En"],
  [
    "organization",
    { organization: "Mill", job_title: "Baker", role: "Owner" },
    "Company: Mill — Baker, Owner",
  ],
  ["organization", { job_title: "Baker" }, "Job: Baker"],
  ["group", { group: "item1" }, ""],
])("writes the line of a contact’s %s for whoever reads only text", (kind, normalized, text) => {
  expect(writeContactLine(lineOf(kind, normalized))).toBe(text);
});
