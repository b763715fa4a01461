import { describe, expect, it } from "vitest";
import { parseVcfContent } from "./parse-vcf-content.ts";

const card = (...lines: string[]) => ["BEGIN:VCARD", "VERSION:3.0", ...lines, "END:VCARD", ""].join("\r\n");
const parseCard = (...lines: string[]) => parseVcfContent(card(...lines)).contacts[0]!;

describe("what a line says", () => {
  it.each([
    ["a folded note", ["NOTE:Hello", " World", "  again"], { notes: ["HelloWorld again"] }],
    ["escapes", ["NICKNAME:Jim\\, the first,Jimmy"], { nicknames: ["Jim, the first", "Jimmy"] }],
    ["quoted-printable", ["NOTE;ENCODING=QUOTED-PRINTABLE:Caf=C3=A9=0D=0A=4"], { notes: ["Café\n=4"] }],
    [
      "a soft line break, and an encoding without its name",
      ["FN;QUOTED-PRINTABLE:A long=", " name", "NOTE:x"],
      { fullName: "A long name", notes: ["x"] },
    ],
    [
      "an old charset",
      ["NOTE;CHARSET=windows-1252;ENCODING=QUOTED-PRINTABLE:5 =80", "ROLE;QUOTED-PRINTABLE:Caf=E9"],
      { notes: ["5 €"], roles: ["Café"] },
    ],
    [
      "an address with a colon in its parameters",
      ['ADR;LABEL="TNE: QB";TYPE=home:;;1 Main St;Springfield\\; IL;;62-701;USA'],
      {
        addresses: [
          expect.objectContaining({ street: "1 Main St", locality: "Springfield; IL", types: ["home"] }),
        ],
      },
    ],
    [
      "types and preferences",
      ["TEL;WORK;PREF;VOICE:1", 'TEL;TYPE="home,fax";PREF=2:2', "item1.TEL:3"],
      {
        phones: [
          expect.objectContaining({ value: "1", types: ["work"], pref: 1 }),
          expect.objectContaining({ value: "2", types: ["home", "fax"], pref: 2 }),
          expect.objectContaining({ value: "3", types: [], pref: null, group: "item1" }),
        ],
      },
    ],
    ["an organization", ["ORG:Acme;Research", "ORG:;;"], { organizations: ["Acme / Research", ""] }],
    ["the first of two names", ["UID:", "UID:a", "UID:b"], { uid: "a" }],
  ])("%s", (_, lines, expected) => {
    expect(parseCard(...lines)).toMatchObject(expected);
  });
});

it.each([
  ["its person", ["N:Lee;Ann;;;", "ORG:Acme;Research", "EMAIL:a@acme.example"], "Ann Lee"],
  ["its company", ["N:;;;;", "ORG:;;", "ORG:Acme;Research", "EMAIL:a@acme.example", "TEL:1"], "Acme"],
  ["its address", ["EMAIL:a@acme.example", "TEL:1"], "a@acme.example"],
])("calls a card without a full name by %s", (_, lines, name) => {
  expect(parseCard(...lines).displayName).toBe(name);
});

it("knows pictures in the card from those elsewhere", () => {
  const { photos, diagnostics } = parseCard(
    "PHOTO;ENCODING=b;TYPE=JPEG:/9j/",
    " 4A==",
    "",
    "PHOTO;JPEG;BASE64:AAAA",
    "",
    "PHOTO:data:image/png;base64,AAAA",
    "PHOTO:https://example.com/a.png",
    "PHOTO:",
  );
  expect(photos).toMatchObject([
    { kind: "inline-base64", value: "/9j/4A==", mimeType: "jpeg", estimatedBytes: 4, sourceName: "photo-1" },
    { kind: "inline-base64", value: "AAAA", mimeType: "jpeg" },
    { kind: "data-uri", value: "AAAA", mimeType: "image/png" },
    { kind: "uri", value: "https://example.com/a.png", mimeType: null, estimatedBytes: null },
  ]);
  expect(diagnostics).toEqual([]);
});

it("saves what it can of a broken file", () => {
  const text = "BEGIN:VCARD\nbegin:vcard\nTEL:1\n\nEND:VCARD\nstray\n\nBEGIN:VCARD\nVERSION:5\nX-A;b=c:d";
  const { contacts, diagnostics, warnings } = parseVcfContent(text);
  expect(contacts.map(({ displayName }) => displayName)).toEqual(["Contact 1", "1", "Contact 3"]);
  expect(contacts[2]?.unknownProperties).toMatchObject([{ nameCanonical: "X-A", valueDecoded: "d" }]);
  expect(diagnostics.map(({ message, lineNumber }) => [lineNumber, message])).toEqual([
    [2, "BEGIN:VCARD encountered before previous record closed"],
    [6, "Ignoring non-empty content outside BEGIN/END VCARD frame"],
    [undefined, "Record ended before END:VCARD; salvaging partial record"],
    [4, "Could not parse content line, preserving in diagnostics"],
  ]);
  expect(warnings.filter(({ recordIndex }) => recordIndex === 2).map(({ message }) => message)).toEqual([
    "Record 3 missing FN; fallback display name used",
    "Record 3 declares unsupported VERSION=5",
  ]);
  expect(parseVcfContent("")).toMatchObject({ contacts: [], diagnostics: [], warnings: [] });
});

it("reads on behind the card of an agent", () => {
  const { contacts, diagnostics } = parseVcfContent(card("FN:Ada", "AGENT:", card("FN:Bo").trim(), "TEL:1"));
  expect(contacts.map(({ displayName, phones }) => [displayName, phones.length])).toEqual([
    ["Bo", 0],
    ["Ada", 1],
  ]);
  expect(diagnostics).toEqual([]);
});

it("reads a file whose line endings were doubled", () => {
  const { contacts, newlineStyle } = parseVcfContent(card("NOTE:One", "  two").replaceAll("\r", "\r\r"));
  expect(contacts[0]?.notes).toEqual(["One two"]);
  expect(newlineStyle).toBe("crlf");
});

it("recognizes a card that is merely written in another way", () => {
  const { fingerprint } = parseCard("FN:Jane Doe", "item1.TEL;type=CELL;type=pref:+1  555");
  expect(parseCard("ITEM1.tel;TYPE=pref;TYPE=cell:+1", "   555", "fn:JANE DOE").fingerprint).toBe(
    fingerprint,
  );
  expect(parseCard("FN:Jane Doe", "REV:1", "item1.TEL;type=CELL;type=pref:+1 555").fingerprint).not.toBe(
    fingerprint,
  );
});
