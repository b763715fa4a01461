/*
 * Checks that readContact gathers what a contact does and its other names, without repeating the
 * name that it is called by.
 */
import { expect, it } from "vitest";
import { readContact } from "./contact.ts";

// In the last case "Ann / Bread" is split at the slash and Ann is dropped, which leaves "Bread".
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
