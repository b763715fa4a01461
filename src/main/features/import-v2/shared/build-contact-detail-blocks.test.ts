/*
 * Checks which blocks the details of a contact become: their order, names, texts and metadata, and
 * that empty details give none. One contact with many kinds of details serves for the first test,
 * which looks at the same list of blocks from several sides. The text for a position in an
 * organization is also tested by itself.
 */
import { expect, it } from "vitest";
import { buildContactDetailBlocks, formatOrganizationContent } from "./build-contact-detail-blocks.ts";

/**
 * The two times differ, so that mixing them up would show.
 */
const CONTACT = { parentSourceUid: "ada", parentCtime: new Date(1000), parentMtime: new Date(2000) };

it("makes a block of each detail, in a fixed order and with stable names", () => {
  const structured = { city: "London" };
  // The details are passed in nearly the reverse of the expected order, which shows that the order
  // of the input has no influence.
  const blocks = buildContactDetailBlocks({
    ...CONTACT,
    groups: ["Friends", "Work"],
    notes: "Likes engines",
    birthday: "1815-12-10",
    socials: [{ platform: "mastodon", username: "@ada", url: "https://example.org/@ada" }],
    urls: [{ value: "https://a.example" }, { value: "https://b.example", label: "work" }],
    addresses: [
      { formatted: "London", label: "home", structured },
      { formatted: "Paris", label: "work" },
    ],
    phones: [{ value: " 1 ", label: "mobile", is_primary: true }],
    emails: [
      { value: "ada@example.org", label: "home", is_primary: true },
      { value: "", label: "other", is_primary: false },
    ],
    organization: { name: "Acme", title: "CTO" },
  });
  // The e-mail without a value keeps its block and its number, and the spaces around the phone
  // number stay: entries of lists are taken as they are.
  expect(blocks.map(({ source_uid, content }) => [source_uid, content])).toEqual([
    ["ada:detail:organization:0", "Acme — CTO"],
    ["ada:detail:email:0", "home: ada@example.org"],
    ["ada:detail:email:1", "other: "],
    ["ada:detail:phone:0", "mobile:  1 "],
    ["ada:detail:address:0", "home: London"],
    ["ada:detail:address:1", "work: Paris"],
    ["ada:detail:url:0", "https://a.example"],
    ["ada:detail:url:1", "work: https://b.example"],
    ["ada:detail:social:0", "mastodon: @ada"],
    ["ada:detail:birthday:0", "1815-12-10"],
    ["ada:detail:note:0", "Likes engines"],
    ["ada:detail:group:0", "Friends"],
    ["ada:detail:group:1", "Work"],
  ]);
  // One block is compared as a whole, for the fields that the details have in common. An e-mail is
  // also one of the kinds that carry the flag for links.
  expect(blocks[1]).toEqual({
    source_uid: "ada:detail:email:0",
    content: "home: ada@example.org",
    ctime: CONTACT.parentCtime,
    mtime: CONTACT.parentMtime,
    structure_type: "tuple",
    is_boundary: false,
    is_entry: false,
    container: "ada",
    sequence: -1,
    metadata: {
      shape: ["list", "item", "contact-detail", "email"],
      propertyFlags: expect.objectContaining({ hasLink: true, hasImage: false }),
      normalized: { email: "ada@example.org", label: "home", is_primary: true },
      processed_data: { blockType: "contact-detail", fieldType: "email" },
    },
  });
  const normalized = blocks.map(({ metadata }) => metadata?.normalized);
  // `role` and `department` are there as undefined, which toEqual overlooks.
  expect(normalized[0]).toEqual({ organization: "Acme", job_title: "CTO" });
  // Blocks 4 and 5 are the addresses. toStrictEqual does tell a missing key from an undefined one,
  // so Paris must have no `structured` at all.
  expect(normalized.slice(4, 6)).toStrictEqual([
    { formatted: "London", label: "home", structured },
    { formatted: "Paris", label: "work" },
  ]);
});

// An organization whose only field is empty counts as unknown, just as empty texts do.
it("makes no blocks of what is unknown", () => {
  const unknown = { organization: { name: "" }, emails: [], birthday: "", notes: "" };
  expect(buildContactDetailBlocks({ ...CONTACT, ...unknown })).toEqual([]);
});

// The empty role in the third case must not leave a stray comma behind.
it.each([
  [{ title: "CTO" }, "CTO"],
  [{ name: "Acme" }, "Acme"],
  [{ name: "Acme", title: "CTO", role: "", department: "R&D" }, "Acme — CTO, R&D"],
  [{}, undefined],
])("describes the position %o", (organization, content) => {
  expect(formatOrganizationContent(organization)).toBe(content);
});
