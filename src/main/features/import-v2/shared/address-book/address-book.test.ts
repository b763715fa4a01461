/*
 * Tests the reading of address books, the check of their schema, the normalizing of phone numbers
 * and the lookup of names. The reading and schema tests write real SQLite files into temporary
 * folders, so they don't depend on the contacts of the machine. The last two work on plain values
 * alone.
 */
import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import Database from "better-sqlite3";
import { describe, expect, it } from "vitest";
import { tempFolder } from "../../../../libs/testing/temp-folder.ts";
import type { AppleContact } from "./apple-contact.ts";
import { buildContactLookup, resolveHandleToName } from "./contact-lookup.ts";
import { detectContactsSourceSchema } from "./detect-contacts-source-schema.ts";
import { normalizePhoneToE164 } from "./normalize-phone-to-e164.ts";
import { readAllMacOSContacts } from "./read-all-macos-contacts.ts";
import { readBackupContacts } from "./read-backup-contacts.ts";
import { writeBackupAddressBook, writeMacOSStore } from "./testing/write-address-books.ts";

it("reads the newest store of each account, and goes on when one is broken", () => {
  const folder = tempFolder();
  const broken = join(folder, "Sources", "B", "AddressBook-v22.abcddb");
  // The name "Old" must not turn up below: version 22 is newer than 9, although it would come
  // first if sorted as text.
  writeMacOSStore(join(folder, "AddressBook-v9.abcddb"), [{ id: "old", first: "Old" }]);
  writeMacOSStore(join(folder, "AddressBook-v22.abcddb"), [
    { id: "1", first: "Ada", last: "Byron", phones: ["(555) 010-0000", ""], emails: ["Ada@Example.com"] },
    { id: "2", organization: "Acme" },
    { id: "3", first: "伟", last: "张" },
  ]);
  writeMacOSStore(join(folder, "Sources", "A", "AddressBook-v22.abcddb"), [
    { id: "4", first: "Cy", modified: 0 },
  ]);
  // This makes one level only and relies on the Sources folder that came with the store of A.
  mkdirSync(join(folder, "Sources", "B"));
  writeFileSync(broken, "not a database, but long enough to be taken for one");
  // An account without any store must give neither a contact nor an error.
  mkdirSync(join(folder, "Sources", "C"));

  const { contacts, sourcesRead, errors } = readAllMacOSContacts(folder);
  // The card without a person's name goes by its organization, and the name in Han characters is
  // joined without a blank, family name first.
  expect(contacts.map(({ fullName }) => fullName)).toEqual(["Ada Byron", "Acme", "张伟", "Cy"]);
  // The empty second number is dropped and the e-mail address is put in lower case, while the
  // phone number keeps its spelling.
  expect(contacts[0]).toMatchObject({
    sourceId: "1",
    phones: [{ number: "(555) 010-0000", label: "mobile" }],
    emails: [{ address: "ada@example.com", label: "other" }],
  });
  // A time of 0 is the beginning of 2001, not a missing value.
  expect(contacts[3]?.modifiedAt).toEqual(new Date("2001-01-01T00:00:00Z"));
  // The newest store at the top and the one of A are counted; the broken one appears among the
  // errors instead.
  expect(sourcesRead).toBe(2);
  expect(errors).toEqual([expect.stringContaining(`Failed to read ${broken}: Sqlite open failed for query`)]);
});

it("reads the address book of a phone", () => {
  const path = join(tempFolder(), "AddressBook.sqlitedb");
  writeBackupAddressBook(path, [{ first: "Ada", phones: ["123"], emails: ["A@b.c"] }]);
  expect(readBackupContacts(path)).toEqual([
    expect.objectContaining({
      sourceId: "1",
      fullName: "Ada",
      phones: [{ number: "123", label: "work fax" }],
      emails: [{ address: "a@b.c", label: "other" }],
    }),
  ]);
});

it("knows the address books that it can read, and says what is wrong with others", () => {
  const folder = tempFolder();
  const [store, odd, phone] = ["a.abcddb", "b.abcddb", "c.sqlitedb"].map((name) => join(folder, name));
  writeMacOSStore(store!, []);
  writeMacOSStore(odd!, []);
  // The odd store loses one table, one column and one row of the register, so that each list of
  // findings gets an entry.
  const database = new Database(odd!);
  database.exec(`
    DROP TABLE ZABCDPHONENUMBER;
    ALTER TABLE ZABCDRECORD DROP COLUMN ZNICKNAME;
    DELETE FROM Z_PRIMARYKEY WHERE Z_NAME = 'ABCDRecord'`);
  database.close();
  writeBackupAddressBook(phone!, []);
  const detect = (macosDbPaths: string[], backupDbPaths: string[] = []) =>
    detectContactsSourceSchema({ macosDbPaths, backupDbPaths });
  // With no database there is nothing to judge, so the answer is neither true nor false.
  expect(detect([]).detection.compatible).toBeNull();
  expect(detect([store!]).detection).toMatchObject({ version: "macos-addressbook", compatible: true });
  // Mixed sources get the lower of the two confidences, 90 and not 95.
  expect(detect([store!], [phone!]).detection).toMatchObject({
    version: "mixed-addressbooks",
    confidence: 90,
  });
  // The good store adds nothing to the findings, and the file that doesn't exist is reported
  // without an exception.
  expect(detect([store!, odd!], [join(folder, "gone.sqlitedb")])).toEqual({
    detection: expect.objectContaining({ compatible: false }),
    findings: {
      missingTables: ["[b.abcddb] ZABCDPHONENUMBER"],
      missingColumns: ["[b.abcddb] ZABCDRECORD.ZNICKNAME"],
      corroborationFailures: [
        "[b.abcddb] Z_PRIMARYKEY missing entity ABCDRecord",
        expect.stringMatching(/^\[gone\.sqlitedb\] database unreadable: /),
      ],
    },
  });
});

describe("a phone number", () => {
  // The country decides how a number without a plus is read: 011 leads abroad from the US, 0011
  // from Australia, and 8 is a domestic prefix in Russia. Letters count as keys of the phone, so
  // MY-APPLE is 692-7753. Short codes, numbers without an area code and handles with a word in
  // front give undefined.
  it.each([
    ["0171 2345678", "DE", "+491712345678"],
    ["+49 (0)171 2345678", "US", "+491712345678"],
    ["011 49 171 2345678", "US", "+491712345678"],
    ["0049 171 2345678", "US", "+491712345678"],
    ["0011 49 171 2345678", "AU", "+491712345678"],
    ["8 (912) 345-67-89", "RU", "+79123456789"],
    ["+52 1 55 1234 5678", "US", "+525512345678"],
    ["1-800-MY-APPLE", "US", "+18006927753"],
    ["888-7386", "US", undefined],
    ["22395", "US", undefined],
    ["chat9198887386", "US", undefined],
  ])("written %s in %s is %s", (number, country, expected) => {
    expect(normalizePhoneToE164(number, country)).toBe(expected);
  });
});

it("finds whom a number or an address belongs to", () => {
  // An empty name also leaves the card without an e-mail address.
  const card = (fullName: string, number: string): AppleContact => ({
    sourceId: fullName,
    fullName,
    phones: [{ number, label: "home" }],
    emails: fullName ? [{ address: `${fullName.toLowerCase()}@example.com`, label: "home" }] : [],
    original: {},
  });
  // Three spellings of one number, which all become +491712345678 when read in Germany.
  const contacts = [card("", "0171 2345678"), card("Ada", "0171/2345678"), card("Bo", "+49 171 2345678")];
  const lookup = buildContactLookup(contacts, "DE");
  expect(lookup.get("+491712345678")).toEqual(contacts);
  // The first card has neither a name nor a nickname, so the next one answers.
  expect(resolveHandleToName("+491712345678", lookup)).toBe("Ada");
  expect(resolveHandleToName("BO@example.com", lookup)).toBe("Bo");
  expect(resolveHandleToName("+491712345679", lookup)).toBeUndefined();
});
