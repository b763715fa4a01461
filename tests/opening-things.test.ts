/*
 * Checks what leaves the application when something is opened, and what comes in through links.
 * The first test puts scripts in place of the desktop's programs and reads from their log what was
 * called, for attachments of mails and for a picture inside links. The second makes a collection,
 * a project and a package, then starts the application again with a link to each. The running one
 * has to show what the link names.
 */
import { chmodSync, existsSync, readFileSync, statSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, it } from "vitest";
import { ActionRegistryIpcChannel } from "../shared/channels/actions.ts";
import { CollectionIpcChannel } from "../shared/channels/collections.ts";
import { ProjectIpcChannel } from "../shared/channels/projects.ts";
import { VaultIpcChannel } from "../shared/channels/vault.ts";
import { writeFiles } from "../src/main/features/import-v2/framework/testing/write-files.ts";
import { tempFolder } from "../src/main/libs/testing/temp-folder.ts";
import { ask } from "./support/ask.ts";
import { beginImport } from "./support/begin-import.ts";
import { PHOTO } from "./support/chatgpt-export.ts";
import { Person } from "./support/person.ts";
import { settleIn } from "./support/settled-in.ts";
import { startApplication } from "./support/start.ts";
import { until } from "./support/until.ts";

/**
 * Two mails, each begun by a "From -" line. The first has a program whose name looks like a PDF,
 * the second a document, so one must not be opened and the other may. The doubled backslash
 * becomes a single one in the text.
 */
const INVOICE = `From -
From: Bo Chen <bo@example.org>
Date: Mon, 2 Mar 2020 09:00:00 +0000
Subject: Your invoice
Content-Type: multipart/mixed; boundary=b

--b

Please pay.
--b
Content-Disposition: attachment; filename="invoice.pdf.exe"
Content-Type: application/octet-stream

MZ
--b--

From -
From: Bo Chen <bo@example.org>
Date: Tue, 3 Mar 2020 09:00:00 +0000
Subject: My offer
Content-Type: multipart/mixed; boundary=b

--b

As agreed.
--b
Content-Disposition: attachment; filename="Offer.rtf"
Content-Type: application/rtf

{\\rtf1 900 euros}
--b--
`;

/**
 * The same picture lies in two links: beside words in the first, alone in the second. Their
 * addresses differ, so the log tells which was followed.
 */
const NOTE = `[Seen today: ![Harbour](harbour.png)](https://harbour.example/walk)

[![Harbour](harbour.png)](https://harbour.example/photos)
`;

/** Stands for the desktop's own programs, which would open what they are given. */
function standInForDesktop() {
  const folder = tempFolder();
  const log = join(folder, "opened");
  for (const program of ["xdg-open", "dbus-send", "open"]) {
    const path = join(folder, program);
    // Each call adds a line with the program's bare name and its arguments, such as "xdg-open
    // /some/file". The backslash keeps the template from filling in the first expression, which is
    // meant for the shell.
    writeFileSync(path, `#!/bin/sh\necho "\${0##*/} $*" >> "${log}"\n`);
    chmodSync(path, 0o755);
  }
  // The folder comes first in PATH, so the scripts are found before the real programs of the same
  // names.
  return {
    environment: { PATH: `${folder}:${process.env.PATH}` },
    // Until the first call there is no log, which reads as nothing opened.
    readOpened: () => (existsSync(log) ? readFileSync(log, "utf8") : ""),
  };
}

it.skipIf(process.platform === "win32")("a click opens what it says, and starts no program", async () => {
  const { environment, readOpened } = standInForDesktop();
  const application = startApplication({ environment });
  const ada = new Person(await application.mainPage());
  await settleIn(ada);

  const archive = join(application.userDataFolder, "mails.mbox");
  writeFileSync(archive, INVOICE);
  await beginImport(ada, "mbox");
  await ada.fill("Export", archive);
  await ada.click("button", "Import");
  await ada.read("Added 2 messages");
  await ada.press("Control+3");
  await ada.click("treeitem", /^Your invoice/);
  await ada.click("button", "Open");
  await ada.read("Here is its folder. Kestrune doesn’t open programs.");
  // The pattern is tied to the start of the log, so the very first call has to be the one that
  // shows the folder. Linux does it through dbus-send, macOS through "open -R".
  expect(readOpened()).toMatch(/^(?:dbus-send .*ShowItems|open -R )/);

  await ada.click("treeitem", /^My offer/);
  await ada.click("button", "Open");
  // The script writes its line in a process of its own, so the log may lag behind the click.
  await until(() => readOpened().includes("Offer.rtf"));
  const [opened = ""] = /\S+Offer\.rtf/.exec(readOpened())!;
  expect(opened).toContain(join(".kestrune", "opened"));
  expect(readFileSync(opened, "utf8")).toContain("900 euros");
  // The mask 0o222 picks the write permission of owner, group and others. Mode 0o444 gives 0,
  // while 0o644 would give 0o200 and fail.
  expect(statSync(opened).mode & 0o222, "whoever changes it has to save it elsewhere").toBe(0);

  const notes = join(application.userDataFolder, "Notes");
  writeFiles(notes, { "Walk.md": NOTE, "harbour.png": Buffer.from(PHOTO, "base64") });
  await beginImport(ada, "markdown");
  await ada.drop(notes);
  await ada.click("button", "Import");
  await ada.read("Added 1 ");
  await ada.press("Control+3");
  await ada.click("treeitem", /^Walk/);
  await ada.page.waitForSelector("img[alt='harbour.png']");
  // It is too small for a pointer.
  const picture = await ada.find("button", "Show harbour.png large");
  await picture.focus();
  await ada.press("Shift+F10");
  await ada.click("menuitem", "Copy");
  await ada.read("Copied the picture");
  // Using the menu may have moved the focus, and Enter has to reach the picture. It shows the
  // picture large, hence the button to close it.
  await picture.focus();
  await ada.press("Enter");
  await ada.click("button", "Close");
  // Neither copying the picture nor showing it large may follow the link around it.
  expect(readOpened()).not.toContain("harbour.example");
  await ada.click("link", "https://harbour.example/photos");
  // Matches "xdg-open" as well as "open", as both end in the same word.
  await until(() => readOpened().includes("open https://harbour.example/photos"));
});

it("links that AI programs show lead to the collection, project or package that they name", async () => {
  const application = startApplication();
  const ada = new Person(await application.mainPage());
  await settleIn(ada);
  const notes = join(application.userDataFolder, "Notes");
  writeFiles(notes, { "Walk.md": "A walk to the harbour." });
  await beginImport(ada, "markdown");
  await ada.drop(notes);
  await ada.click("button", "Import");
  await ada.read("Added 1 ");

  // Asks over a channel and unwraps the data of the answer. The type is only claimed by the
  // caller, not checked.
  const tell = async <Data>(channel: string, request?: object) =>
    ((await ask(ada.page, channel, request)) as { data: Data }).data;
  const { vault } = await tell<{ vault: { id: string } }>(VaultIpcChannel.GET_ACTIVE_VAULT);
  // Runs an action on packages: "list" becomes "context.package.list". The vault's id is added to
  // each input.
  const act = <Data>(task: string, input: object) =>
    tell<Data>(ActionRegistryIpcChannel.INVOKE, {
      actionId: `context.package.${task}`,
      input: { vaultId: vault.id, ...input },
    });
  const { collection } = await tell<{ collection: { guid: string } }>(CollectionIpcChannel.CREATE, {
    vaultId: vault.id,
    name: "Harbours",
  });
  const { project } = await tell<{ project: { guid: string } }>(ProjectIpcChannel.CREATE, {
    vaultId: vault.id,
    name: "Journey",
  });
  const selectors = [{ type: "datastore", datastoreId: "1" }];
  await act("generate", { selectors, title: "Walks for an AI" });
  // Asks until a package is listed as succeeded. As long as the list is empty its first entry is
  // undefined, and the wait goes on.
  const made = await until(async () => {
    const { packages } = await act<{ packages: { packageId: string }[] }>("list", { status: "succeeded" });
    return packages[0];
  });

  const links = [
    [`collection/${collection.guid}`, "Harbours"],
    [`vault/${vault.id}/project/guid/${project.guid}`, "Journey"],
    [`vault/${vault.id}/context-package/${made!.packageId}/manifest`, "Walks for an AI"],
  ] as const;
  for (const [link, title] of links) {
    const { userDataFolder } = application;
    // With the data folder already in use, the second start has to pass its link on and end with
    // code 0. The heading is then looked for in the window of the first.
    const second = startApplication({ userDataFolder, arguments: [`kestrune://${link}`] });
    expect(await second.ended, second.output).toBe(0);
    await ada.find("heading", title);
  }
});
