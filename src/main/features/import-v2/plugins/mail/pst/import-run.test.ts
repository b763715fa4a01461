/*
 * Runs the whole plugin over made-up archives and checks the blocks, warnings and counts that come
 * out. Each test describes folders and items as plain facts, and importArchive turns them into a
 * run. Tests about repeated imports pass in blocks that are already known, often taken from a
 * first run, and compare the names or the items reported as unchanged. The roots come first in
 * every result, so many tests skip three blocks or start at index 3.
 */
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, it } from "vitest";
import { readCalendarEvent, readInvitation } from "../../../../../../../shared/calendar/calendar-event.ts";
import { tempFolder } from "../../../../../libs/testing/temp-folder.ts";
import type { BlockMetadata } from "../../../framework/block-metadata.ts";
import { createPluginContext, runPlugin } from "../../../framework/testing/run-plugin.ts";
import type { KnownBlocks } from "../../../pipeline/known-blocks.ts";
import { OutlookPstPluginV2 } from "./outlook-pst-plugin-v2.ts";
import { fakeArchive, fakeItem } from "./testing/fake-archive.ts";

/**
 * Serves as the creation time of mails and also as the mtime of every known block, so a mail left
 * at this default looks unchanged to a later import.
 */
const SENT = new Date("2020-01-02T03:04:05.000Z");
/**
 * Put in place of a value or an attachment, this makes reading that one part fail.
 */
const DAMAGE = new Error("damaged");

const mail = (facts: Parameters<typeof fakeItem>[0], attachments?: Parameters<typeof fakeItem>[1]) =>
  fakeItem({ messageClass: "IPM.Note", creation: SENT, ...facts }, attachments);
const contact = (facts: Parameters<typeof fakeItem>[0]) =>
  fakeItem({ messageClass: "IPM.Contact", ...facts });

/**
 * Passing known blocks makes the run an update of an earlier import. Without them the context
 * stays as createPluginContext made it.
 */
async function importArchive(
  root: Parameters<typeof fakeArchive>[0],
  name = "mail.PST",
  known?: Readonly<Record<string, BlockMetadata>>,
) {
  const folder = tempFolder();
  // The file only has to exist under the right name; what is in the archive comes from
  // fakeArchive.
  writeFileSync(join(folder, name), "");
  const run = await createPluginContext(folder);
  const plugin = new OutlookPstPluginV2(fakeArchive(root));
  const metadataOf = (uid: string) => known?.[uid];
  // Even empty metadata makes a block known, since an empty object is truthy. That is why tests
  // can pass {} when only the name matters.
  const find = (uid: string) => metadataOf(uid) && { uid, mtime: SENT.getTime() };
  // Finds descendants by the prefix of their names, so it relies on the parts of an item being
  // named after it with a colon, as in the envelope's id.
  const childrenOf = (uid: string) =>
    Object.keys(known ?? {})
      .filter((part) => part.startsWith(`${uid}:`))
      .map((part) => ({ uid: part }));
  const knownBlocks = { find, metadataOf, childrenOf } as unknown as KnownBlocks;
  const context = { ...run.context, ...(known && { knownBlocks }) };
  return { ...run, ...(await runPlugin(plugin, join(folder, name), context)) };
}

type Blocks = Awaited<ReturnType<typeof importArchive>>["blocks"];
/**
 * Shows each block as its content, its container's content and its sequence. A mail and its
 * envelope share the subject, so this view can't tell which of the two holds a paragraph or an
 * attachment.
 */
const placesOf = (blocks: Blocks) =>
  blocks.map(({ content, container, sequence }) => [
    content,
    blocks.find(({ source_uid }) => source_uid === container)?.content,
    sequence,
  ]);

it("puts mails, appointments and contacts below three roots", async () => {
  const photo = {
    name: "a:b.JPG",
    mimeType: "image/jpeg",
    modificationTime: SENT,
    read: () => Buffer.from("x"),
  };
  const { blocks, result, warnings } = await importArchive({
    folders: [
      {
        name: "Sent ",
        items: [
          mail(
            {
              subject: "\u0001\u0005RE: Plan",
              conversationTopic: "Plan",
              internetMessageId: "<1@x.org>",
              senderName: "Ann",
              senderEmail: "ann@x.org",
              to: "Bob; Cid;",
              text: "One\r\n\r\nTwo",
            },
            [photo, { ...photo, name: "" }],
          ),
          fakeItem({ messageClass: "IPM.Task" }),
        ],
        folders: [
          {
            name: " More",
            items: [
              fakeItem({
                messageClass: "IPM.Appointment",
                subject: "Lunch",
                requiredAttendees: "Bob",
                start: SENT,
                end: new Date(SENT.getTime() + 86_400_000),
              }),
              contact({
                givenName: "Bob",
                surname: "Lee",
                email1: "bob@x.org",
                homePhone: "7",
                title: "Cook",
              }),
            ],
          },
        ],
      },
    ],
  });
  // The subject loses its two leading control characters, and the folder names their outer spaces.
  // The colon in a file name becomes "_", and the nameless second attachment is named by its
  // position. Attachments continue the numbering of the paragraphs: two paragraphs take 0 and 1,
  // so the files get 2 and 3.
  expect(placesOf(blocks)).toEqual([
    ["emails", undefined, 0],
    ["calendar", undefined, 1],
    ["contacts", undefined, 2],
    ["RE: Plan", "emails", 0],
    ["RE: Plan", "RE: Plan", 0],
    ["One", "RE: Plan", 0],
    ["Two", "RE: Plan", 1],
    ["a_b.JPG", "RE: Plan", 2],
    ["attachment-2.bin", "RE: Plan", 3],
    ["Lunch", "calendar", 0],
    [
      expect.stringMatching(/^Start: 2020-01-02T.*\nEnd: .*\nRequired: Bob\nOriginal Folder: Sent\/More$/),
      "Lunch",
      0,
    ],
    ["Bob Lee", "contacts", 0],
    ["Cook", "Bob Lee", -1],
    ["other: bob@x.org", "Bob Lee", -1],
    ["home: 7", "Bob Lee", -1],
  ]);
  // The variant is the one for attachments although the mail also has a conversation topic, since
  // attachments are tested first. The message id loses its angle brackets, and the recipients are
  // split at the semicolons.
  expect(blocks[3]!.metadata).toMatchObject({
    entity: {
      type: "Email",
      subtype: "sent",
      variant: "email-with-attachments",
      properties: { from: "ann@x.org", to: ["Bob", "Cid"], message_id: "1@x.org", date: SENT.toISOString() },
    },
    propertyFlags: { hasAttachments: true, hasImage: true },
    processed_data: { original_folder_path: "Sent" },
    display_metadata: { bodyFormat: "text" },
  });
  // Lunch lasts exactly 24 hours, which is enough for all-day. It has an attendee, too, but
  // all-day comes before meeting.
  expect(blocks[9]!.metadata.entity).toMatchObject({ type: "Event", variant: "all-day" });
  const { uri } = blocks[7]!.metadata.component_entities[0].entity_properties.location;
  // The stored file is named by 64 hexadecimal digits, and its ending is in lower case although
  // the attachment's was "JPG".
  expect(uri).toMatch(/^res:\/\/[0-9a-f]{64}\.jpg$/);
  // The 15 blocks are three roots, six for the mail and its files, two for the appointment and
  // four for the contact. The task is skipped, which is not a parse error.
  expect(result.metadata).toMatchObject({
    blockCount: 15,
    attachmentsExtracted: 2,
    skippedCount: 1,
    parseErrors: 0,
    sourceAnalysis: { items: { emails: 1, calendarEvents: 1, contacts: 1 }, resources: { attachments: 2 } },
  });
  expect(warnings).toMatchObject([
    {
      message: expect.stringMatching(
        /1 item was left out: only mails, appointments and contacts are imported$/,
      ),
      leftOut: { entries: 1 },
    },
  ]);
});

// The last two columns are the expected ctime and mtime in milliseconds. Submission wins over
// delivery, and both win over the creation time of 3; the modification time of 4 counts only for
// the draft.
it.each<[what: string, facts: Parameters<typeof fakeItem>[0], ctime: number, mtime: number]>([
  ["when it was sent", { submission: new Date(1), delivery: new Date(2), unsent: "" }, 1, 1],
  ["when it arrived", { delivery: new Date(2) }, 2, 2],
  ["when it came into the archive", {}, 3, 3],
  ["when it was changed, as a draft", { unsent: "" }, 3, 4],
])("dates a mail by %s, and names it by when it came into the archive", async (_, facts, ctime, mtime) => {
  const times = { creation: new Date(3), modification: new Date(4) };
  const item = mail({ subject: "Plan", ...times, ...facts });
  // The second mail shares nothing with the first but subject and creation time. If the name
  // depended on the sending or delivery time, the two would differ.
  const { blocks } = await importArchive({ items: [item, mail({ subject: "Plan", creation: new Date(3) })] });
  const [first, second] = blocks.filter(({ is_entry }) => is_entry);
  expect(first).toMatchObject({ ctime, mtime, source_uid: second!.source_uid });
});

// The number is the hour in UTC at which the day begins in that place, counted from midnight of
// the same date. Negative hours fall on the day before.
it.each([
  ["Honolulu", 10],
  ["Berlin", -2],
  ["Auckland", -13],
])("puts an appointment of whole days that was entered in %s on its own day", async (_, hour) => {
  // Days are found by adding 13.5 hours and rounding down. Auckland's start at 11:00 on 31
  // December becomes 00:30 on 1 January, and Honolulu's at 10:00 on 1 January becomes 23:30 on
  // that same day, so both land on 1 January.
  const [start, end] = [1, 3].map((day) => new Date(Date.UTC(2024, 0, day, hour))) as [Date, Date];
  const holiday = { messageClass: "IPM.Appointment", subject: "Holiday", allDay: "", start, end };
  const { blocks } = await importArchive({ items: [fakeItem(holiday)] });
  const [event, details] = blocks.filter(({ content }) => /^Holiday|^Start/.test(content));
  const startDate = "2024-01-01T00:00:00.000Z";
  const endDate = "2024-01-03T00:00:00.000Z";
  // The same two days must appear in the additional dates as milliseconds, in the metadata as ISO
  // strings and in the text of the details.
  expect(JSON.parse(event!.additional_dates)).toEqual({
    startDate: Date.parse(startDate),
    endDate: Date.parse(endDate),
  });
  expect(event!.metadata).toMatchObject({
    entity: { properties: { startDate, endDate, is_all_day: true } },
    original: { startTime: startDate, endTime: endDate },
  });
  expect(details!.content).toContain(`Start: ${startDate}\nEnd: ${endDate}`);
});

it("leaves an appointment the name by which the vault tells it from its invitation", async () => {
  // Written out rather than taken from a first run, so the test fails as soon as appointments are
  // named in another way and no longer match blocks imported earlier.
  const known = "pst:calendar:7af2f1efa839c7a1d5c1cc64-c43bac72fced";
  const choir = { subject: "Choir", start: SENT, text: "Sing with us" };
  const changed = { changedDate: fakeItem({}), read: () => Buffer.from("Later") };
  // Both items agree in subject, start and text. The invitation must still end up among the mails,
  // and neither it nor the changed date may alter the name of the appointment.
  const items = [
    fakeItem({ messageClass: "IPM.Schedule.Meeting.Request", ...choir }),
    fakeItem({ messageClass: "IPM.Appointment", ...choir }, [changed]),
  ];
  const { blocks } = await importArchive({ items }, "mail.pst", { [known]: {} });
  expect(blocks.filter(({ content, is_entry }) => is_entry && content === "Choir")).toMatchObject([
    { container: "pst:root:emails" },
    { container: "pst:root:calendar", source_uid: known },
  ]);
});

// 22:00 UTC on 24 June is midnight of 25 June in Amsterdam's summer time, so the 25th is shown.
// The date in the year 4500 means that there is no end, so the text stops after the time zone.
it.each([
  ["until when", new Date("2020-06-24T22:00:00Z"), /, until .*25.*2020$/],
  ["that it has no end", new Date("4500-08-31T23:59:00Z"), /Amsterdam$/],
])("tells how an appointment comes again, %s, and its changed dates", async (_, recurrenceEnd, end) => {
  // A changed date of a series arrives as an attachment that holds an item of its own, which may
  // have files as well.
  const changed = (facts: Parameters<typeof fakeItem>[0], files?: Parameters<typeof fakeItem>[1]) => ({
    name: "message.eml",
    changedDate: fakeItem(facts, files),
  });
  const plan = { name: "plan.txt", read: () => Buffer.from("plan") };
  const series = fakeItem(
    {
      messageClass: "IPM.Appointment",
      subject: "Choir",
      start: SENT,
      repeats: "",
      recurrence: "every Thursday from 8:00 to 8:30",
      recurrenceTimeZone: "(UTC+01:00) Amsterdam",
      recurrenceEnd,
    },
    [
      plan,
      changed({ start: new Date("2020-01-09T09:00:00Z") }, [plan]),
      changed({ start: new Date("2020-01-16T03:00:00Z"), subject: "Concert", location: "Townhall" }, [
        { ...plan, name: "map.txt" },
      ]),
    ],
  );
  const { blocks } = await importArchive({ items: [series] });
  // The changed dates themselves don't appear as files called message.eml. Their files move up to
  // the series, and plan.txt, attached to both the series and its first changed date, is listed
  // once.
  expect(placesOf(blocks).slice(3)).toEqual([
    ["Choir", "calendar", 0],
    [expect.stringContaining("Start: "), "Choir", 0],
    ["plan.txt", "Choir", 1],
    ["map.txt", "Choir", 2],
  ]);
  // The first changed date has no subject of its own and takes the title of the series; the second
  // brings its own title and place.
  expect(readCalendarEvent(blocks[3]!.metadata)).toMatchObject({
    recurrence: expect.stringMatching(/^Every Thursday from 8:00 to 8:30, \(UTC\+01:00\) Amsterdam/),
    changes: [
      { start: new Date("2020-01-09T09:00:00Z"), title: "Choir" },
      { start: new Date("2020-01-16T03:00:00Z"), title: "Concert", location: "Townhall" },
    ],
  });
  expect(readCalendarEvent(blocks[3]!.metadata)?.recurrence).toMatch(end);
});

// An answer has a message class of the meeting family, yet it belongs below the emails root with
// envelope and paragraph like any mail.
it("takes invitations and the answers to them for mails", async () => {
  const answer = {
    messageClass: "IPM.Schedule.Meeting.Resp.Neg",
    subject: "Declined: Board meeting",
    senderName: "Ann",
    text: "I’m in Rome, ask Carla instead.",
  };
  const { blocks } = await importArchive({ items: [fakeItem(answer)] });
  expect(placesOf(blocks).slice(3)).toEqual([
    [answer.subject, "emails", 0],
    [answer.subject, answer.subject, 0],
    [answer.text, answer.subject, 0],
  ]);
  expect(blocks[3]!.metadata.entity.properties).toMatchObject({ from_name: "Ann" });
});

it("tells of an invitation when and where to meet, as of the appointment itself", async () => {
  const start = new Date("2024-03-12T17:00:00Z");
  const cancellation = {
    messageClass: "IPM.Schedule.Meeting.Canceled",
    subject: "Canceled: Board meeting",
    start,
    location: "Room 5",
  };
  const plan = { name: "plan.txt", read: () => Buffer.from("plan") };
  const { blocks } = await importArchive({ items: [fakeItem(cancellation, [plan])] });
  const { subject } = cancellation;
  // The mail has no body but isn't damaged, so it gets the "(empty)" paragraph. The time and place
  // follow in a block of their own.
  expect(placesOf(blocks).slice(3)).toEqual([
    [subject, "emails", 0],
    [subject, subject, 0],
    ["(empty)", subject, 0],
    [expect.stringMatching(/^Start: 2024-03-12T17.*\nLocation: Room 5\n/), subject, 1],
    ["plan.txt", subject, 1],
  ]);
  expect(readInvitation(blocks[3]!.metadata)).toMatchObject({ isCancelled: true, start, location: "Room 5" });
  // An invitation must not count as a calendar event as well, or the meeting would be found twice.
  expect(readCalendarEvent(blocks[3]!.metadata)).toBeNull();
});

// The postal and work addresses are equal, as are the two web pages, so each pair must appear only
// once. The birthday is stored as 23:00 UTC on the 30th and has to come out as the 31st.
it("reads all numbers and addresses of a contact, and the birthday", async () => {
  const card = {
    displayName: "Bertha",
    homePhone: "1",
    primaryPhone: "2",
    businessFax: "3",
    postalAddress: "Mill 1",
    workAddress: "Mill 1",
    homeAddress: "Lane 2",
    // Midnight in Berlin.
    birthdayElsewhere: new Date("1970-01-30T23:00:00Z"),
    nickname: "Bee",
    webPage: "bee.example",
    personalWebPage: "bee.example",
  };
  const { blocks } = await importArchive({ items: [contact(card)] });
  // The three roots and the contact itself come first, so the details begin at index 4.
  const details = blocks.slice(4).map(({ content }) => content);
  expect(details.join(", ")).toBe(
    "home: 1, primary: 2, work fax: 3, work: Mill 1, home: Lane 2, bee.example, 1970-01-31, Bee",
  );
  // With neither a mobile nor a business number, the home number becomes the main one.
  expect(blocks[3]!.metadata.entity.properties).toMatchObject({ phone: "1", nickname: "Bee" });
});

it("has people hear only of items that were changed, though the archive is another one each time", async () => {
  // Ann's modification time equals the mtime of the known blocks. Bob has none, so he can't be
  // recognised as unchanged.
  const contacts = [contact({ displayName: "Ann", modification: SENT }), contact({ displayName: "Bob" })];
  const plan = { name: "plan.txt", read: () => Buffer.from("plan") };
  const letter = mail({ subject: "Letter" }, [plan]);
  const { blocks } = await importArchive({ items: [...contacts, letter, mail({ subject: "Plan" }, [plan])] });
  // Names alone are enough here, because the stub gives every known block the same mtime.
  const known = Object.fromEntries(blocks.map(({ source_uid }) => [source_uid, {}]));
  // Plan has lost its attachment since the first import, while its own times stayed the same.
  const items = [...contacts, letter, mail({ subject: "Plan" })];
  const { context } = await importArchive({ items }, "mail.pst", known);
  const same = context.tempDb.all<{ uid: string }>("SELECT source_uid AS uid FROM same_file");
  const nameOf = (uid: string) => blocks.find(({ source_uid }) => source_uid === uid)?.content;
  // Plan is left out because one of its known parts is gone; Letter still has its file and counts
  // as unchanged.
  expect(same.map(({ uid }) => nameOf(uid)).sort()).toEqual(["Ann", "Letter"]);
});

it("goes on after what is damaged, and has an update keep it", async () => {
  // The archive claims five items but yields four, which accounts for the last of the warnings.
  // The other three come from a mail that can't be read, a body that can't be read and an
  // attachment that can't be read.
  const { blocks, warnings, unread, result } = await importArchive({
    itemCount: 5,
    items: [
      mail({ subject: DAMAGE }),
      mail({ subject: "No body", html: DAMAGE }),
      mail({ subject: "Lost file", text: "Look" }, [DAMAGE, { name: "a.txt", read: () => Buffer.from("a") }]),
      contact({ displayName: "Bob" }),
    ],
  });
  // Only the mail with the damaged subject disappears. "No body" keeps its envelope but gets no
  // "(empty)" paragraph, as its body is unknown rather than empty, and a.txt is still imported
  // after the damaged file before it.
  expect(placesOf(blocks).slice(3)).toEqual([
    ["No body", "emails", 0],
    ["No body", "No body", 0],
    ["Lost file", "emails", 1],
    ["Lost file", "Lost file", 0],
    ["Look", "Lost file", 0],
    ["a.txt", "Lost file", 1],
    ["Bob", "contacts", 0],
  ]);
  expect(warnings.map(({ code }) => code)).toEqual([
    "ENTRY_FAILED",
    "PST_BODY_UNREADABLE",
    "PST_ATTACHMENT_EXTRACTION_FAILED",
    "PST_ITEMS_MISSING",
  ]);
  const envelopes = blocks
    .filter(({ metadata }) => metadata.envelope)
    .map(({ source_uid: uid }) => ({ uid }));
  // What is reported as unread lets an update keep the blocks below it: the emails root for the
  // lost mail, and both envelopes for the lost body and the lost file.
  expect(unread).toEqual(expect.arrayContaining([{ uid: "pst:root:emails" }, ...envelopes]));
  // Just the mail that was lost as a whole counts as skipped and as a parse error; all four
  // problems count as warnings.
  expect(result.metadata).toMatchObject({ skippedCount: 1, parseErrors: 1, warningsCount: 4 });
});

it("gives copies of an item one name, but never that of another that is called alike", async () => {
  const others = { name: "Others", items: [contact({ displayName: "Bob", homePhone: "2" })] };
  const namesOf = (blocks: Blocks) =>
    blocks.filter(({ content }) => content === "Bob").map(({ source_uid }) => source_uid);
  const { blocks } = await importArchive({
    items: [contact({ displayName: "Bob", homePhone: "1" })],
    folders: [{ name: "Copies", items: [contact({ displayName: "Bob", homePhone: "1" })] }, others],
  });
  const [first, copy, other] = namesOf(blocks);
  expect(copy).toBe(first);
  // The second Bob differs in his number, so his name is the first one's with 12 hexadecimal
  // digits added.
  expect(other).toMatch(new RegExp(`^${first}-[0-9a-f]{12}$`));

  // With the first Bob gone from the archive, the other must keep his longer name and not move up
  // to the shorter one, which is known too.
  const withoutFirst = await importArchive({ folders: [others] }, undefined, { [first!]: {}, [other!]: {} });
  expect(namesOf(withoutFirst.blocks)).toEqual([other]);

  const known = { [first!]: blocks.find(({ source_uid }) => source_uid === first)!.metadata };
  const sameCard = { items: [contact({ displayName: "Bob", homePhone: "1" })] };
  // Only the first Bob is known here, with number 1, from a file called mail. In that archive a
  // lone Bob with number 2 is taken for the same person with a new number. In another archive he
  // is somebody else, unless his card is the same.
  const cases = [
    [others, "mail.pst", first],
    [others, "archive.pst", other],
    [sameCard, "archive.pst", first],
  ] as const;
  for (const [archive, name, expected] of cases) {
    expect(namesOf((await importArchive(archive, name, known)).blocks)).toEqual([expected]);
  }
});

// The assistant's number is the only difference between the cards, so it has to count when people
// are compared, both within one archive and against known contacts from another.
it("keeps two people of one name apart who differ only in a number that isn’t their own", async () => {
  const cards = ["1", "2", "2"].map((assistantPhone) => contact({ displayName: "Ann", assistantPhone }));
  const { blocks } = await importArchive({ items: cards });
  const [first, second, copy] = blocks.filter(({ content }) => content === "Ann");
  expect(second!.source_uid).not.toBe(first!.source_uid);
  expect(copy!.source_uid).toBe(second!.source_uid);

  // The metadata is passed along, not just the name, because here the known card's details have to
  // be compared with the new one.
  const known = { [first!.source_uid]: first!.metadata };
  const elsewhere = await importArchive({ items: [cards[1]!] }, "other.pst", known);
  const ann = elsewhere.blocks.find(({ content }) => content === "Ann");
  expect(ann!.source_uid).not.toBe(first!.source_uid);
});

// Another ending only causes a warning, and the file is read all the same. The three roots are
// there even when the archive holds nothing.
it("reads an empty archive, and warns of a file with another ending", async () => {
  const { warnings, blocks } = await importArchive({}, "mail.ost");
  expect(warnings).toMatchObject([{ code: "PST_EXTENSION_MISMATCH" }]);
  expect(blocks).toHaveLength(3);
});

it("stops when it is cancelled", async () => {
  const folder = tempFolder();
  writeFileSync(join(folder, "mail.pst"), "");
  const run = await createPluginContext(folder);
  // Cancelled before the run begins, so the run must reject with the given reason instead of
  // returning a partial result.
  run.context.cancellationToken.cancel("Enough");
  const plugin = new OutlookPstPluginV2(fakeArchive({ items: [mail({})] }));
  await expect(runPlugin(plugin, join(folder, "mail.pst"), run.context)).rejects.toThrow("Enough");
});
