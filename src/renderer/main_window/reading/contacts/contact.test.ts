import { expect, it } from "vitest";
import { readContact, readContactDetail } from "./contact.ts";

const read = (kind: string, normalized: Record<string, unknown>) =>
  readContactDetail(["list", "item", "contact-detail", kind], normalized);

it.each([
  ["phone", { number: "1", label: "cell" }, { label: "Mobile", value: "1", address: null }],
  ["email", { email: "a@b.c", label: "other" }, { label: "Mail", value: "a@b.c", address: "mailto:a@b.c" }],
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
  expect(read(kind, normalized)).toEqual(expected);
});

it.each([
  [{ job_title: "Baker", organization: "Mill" }, "Baker, Mill"],
  [{ titles: ["Baker"], roles: ["Owner"], organizations: ["Mill", "Café"] }, "Baker, Owner, Mill, Café"],
  [{ department: "Bread", organization: "Ann" }, "Bread"],
  [{ organizations: ["Ann / Bread"] }, "Bread"],
])("tells what the contact Ann does by %j", (properties, position) => {
  expect(readContact(["list", "item", "contact"], properties, "Ann")).toMatchObject({ position });
});

it("tells the other names of a contact", () => {
  const names = { nicknames: ["Ann", "Annie"], phonetic_name: "En" };
  const contact = readContact(["list", "item", "contact"], names, "Ann");
  expect(contact?.otherNames).toEqual(["Annie", "En"]);
});
