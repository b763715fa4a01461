/*
 * Builds a small store of Apple notes, imports it and looks at the notes in the application, then
 * adds a note and updates. The rows refer to each other by number and identifier, and the
 * picture's path on disk repeats some of these, so they have to be changed together. The database
 * stays open in between, because the update reads the same file with one row more.
 */
import { join } from "node:path";
import { writeFiles } from "../src/main/features/import-v2/framework/testing/write-files.ts";
import {
  addRow,
  encodeBody,
  type MadeText,
  notesTime,
  writeNotes,
} from "../src/main/features/import-v2/plugins/apple-notes/testing/write-notes.ts";
import { PIXEL } from "../src/main/features/import-v2/plugins/word/testing/write-docx.ts";
import { beginImport } from "./support/begin-import.ts";
import { itForAda } from "./support/settled-in.ts";

const TITLE = { paragraphStyle: { style: 0 } };
/**
 * The character U+FFFC holds the place of an attachment in the text. Its identifier "P" has to be
 * that of the attachment row below.
 */
const PHOTO: MadeText = [
  "\uFFFC",
  { attachmentInfo: { attachmentIdentifier: "P", typeUTI: "com.compuserve.gif" } },
];
/**
 * Folder 2 and account 1 are the Z_PK of the rows for "Travel" and "On My Mac".
 */
const WRITTEN = { ZCREATIONDATE3: notesTime("2024-05-01T10:00:00Z"), ZFOLDER: 2, ZACCOUNT7: 1 };

itForAda("Apple notes are read as on the Mac, and kept up to date", async ({ application, ada }) => {
  const folder = join(application.userDataFolder, "Notes");
  // "Mac" is the identifier of the account, "M" that of the media row, and the file is called as
  // in ZFILENAME. The attachment leads here: row 4 belongs to note 3 and names media 5.
  writeFiles(folder, { "Accounts/Mac/Media/M/1_A/sea.gif": PIXEL });
  const path = join(folder, "NoteStore.sqlite");
  const database = writeNotes(path, [
    { is: "ICAccount", Z_PK: 1, ZIDENTIFIER: "Mac", ZNAME: "On My Mac" },
    { is: "ICFolder", Z_PK: 2, ZIDENTIFIER: "T", ZTITLE2: "Travel", ZACCOUNT7: 1 },
    {
      is: "ICNote",
      Z_PK: 3,
      ZIDENTIFIER: "R",
      ZTITLE1: "Rome",
      ...WRITTEN,
      body: encodeBody(["Rome\n", TITLE], ["Book the train\n", { paragraphStyle: { style: 103 } }], PHOTO),
    },
    { is: "ICAttachment", Z_PK: 4, ZIDENTIFIER: "P", ZNOTE: 3, ZTYPEUTI: "com.compuserve.gif", ZMEDIA: 5 },
    { is: "ICMedia", Z_PK: 5, ZIDENTIFIER: "M", ZFILENAME: "sea.gif" },
    {
      is: "ICNote",
      Z_PK: 6,
      ZIDENTIFIER: "D",
      ZTITLE1: "Diary",
      ZISPASSWORDPROTECTED: 1,
      ...WRITTEN,
      body: encodeBody(["Secret"]),
      isEncrypted: true,
    },
  ]);
  await beginImport(ada, "apple-notes");
  await ada.fill("File", path);
  await ada.click("button", "Import");
  // The locked note counts as well. It is listed, with a notice in place of its text.
  await ada.read("Added 2 notes");

  await ada.press("Control+3");
  await ada.click("treeitem", /^Travel/);
  await ada.press("ArrowRight");
  await ada.click("treeitem", /^Rome/);
  await ada.see("Book the train");
  await ada.see("sea.gif");
  await ada.click("treeitem", /^Diary/);
  await ada.see("This was locked");

  // Shares the identifier "P" with the attachment, which is a row of another kind. Only this note
  // may count as added, since the others are already there.
  addRow(database, {
    is: "ICNote",
    Z_PK: 7,
    ZIDENTIFIER: "P",
    ZTITLE1: "Packing",
    ...WRITTEN,
    body: encodeBody(["Packing\n", TITLE], ["Socks"]),
  });
  await beginImport(ada, "apple-notes");
  await ada.fill("File", path);
  await ada.click("button", "Update");
  await ada.read("Added 1 note");
  database.close();
});
