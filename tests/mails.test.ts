/*
 * Imports a handwritten archive of three mails that form one conversation, and reads them as a
 * person would. The answer in the middle has an HTML body with a remote image, another mail
 * attached and two labels, and most of the later steps lead to it. The requests of the page are
 * recorded from before the import, so that it can be told after reading whether the image was
 * fetched.
 */
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect } from "vitest";
import { beginImport } from "./support/begin-import.ts";
import { itForAda } from "./support/settled-in.ts";
import { until } from "./support/until.ts";

/**
 * Each `--b` opens a part and `--b--` closes the last. The line break at the end of the headers
 * and the one from `join` make the empty line that has to stand before a body. If the image's
 * handler ran, it would set the title to 1.
 */
const PARTS = [
  "--b\nContent-Type: text/html\n",
  '<p>On Friday.</p><img src="https://img.example/open.gif" onerror="document.title = 1">',
  '--b\nContent-Type: message/rfc822\nContent-Disposition: attachment; filename="timetable.eml"\n',
  "From: Harbour <harbour@example.org>\nSubject: Timetable\n\nThe first ferry leaves at 6:10.",
  "--b--",
];

// Nothing tells when they arrived.
const ARCHIVE = `From -
Message-ID: <question@example.org>
From: Bo Chen <bo@example.org>
To: ann@example.org
Date: Mon, 2 Mar 2020 09:00:00 +0000
Subject: Ferries

When do we leave for Malmö?

From -
Message-ID: <answer@example.org>
In-Reply-To: <question@example.org>
From: Ann Lee <ann@example.org>
To: bo@example.org
Date: Tue, 3 Mar 2020 09:00:00 +0000
Subject: Re: Ferries
X-Gmail-Labels: Inbox,"Trips, by sea"
Content-Type: multipart/mixed; boundary=b

${PARTS.join("\n")}

From -
Message-ID: <thanks@example.org>
In-Reply-To: <answer@example.org>
From: Bo Chen <bo@example.org>
To: ann@example.org
Date: Wed, 4 Mar 2020 09:00:00 +0000
Subject: Re: Ferries

I'll be there.

On Tue, 3 Mar 2020, Ann Lee wrote:

> On Friday.
`;

itForAda(
  "Mails are read with their conversation, their quotes and what is attached",
  async ({ application, ada }) => {
    const asked: string[] = [];
    ada.page.on("request", (request) => asked.push(request.url()));
    const archive = join(application.userDataFolder, "mails.mbox");
    writeFileSync(archive, ARCHIVE);
    await beginImport(ada, "mbox");
    await ada.fill("Export", archive);
    await ada.click("button", "Import");
    await ada.read("Added 3 messages");

    await ada.press("Control+3");
    await ada.click("searchbox", "Filter");
    // One of these words stands in the title, the others in the text.
    await ada.type("ferries malmo");
    // Waits for the filter to take effect; only the first mail has both words.
    await until(async () => !(await ada.examine("treeitem", /^Re: Ferries/)));
    await ada.click("treeitem", /^Ferries Bo Chen/);
    // "malmo" was typed, so neither case nor the dots on the ö may matter for the match.
    await until(() => ada.page.evaluate(() => document.querySelector("mark")?.textContent === "Malmö"));
    await ada.click("button", "Clear the filter");
    // Two mails have this subject, and the sender picks the third.
    await ada.click("treeitem", /^Re: Ferries Bo Chen/);
    await ada.see("I'll be there.");
    await ada.click("button", "Quoted text");
    await ada.see("On Tue, 3 Mar 2020, Ann Lee wrote:");

    await ada.click("link", /^Ann Lee/);
    await ada.see("On Friday.");
    await ada.find("link", /^Bo Chen/);
    await ada.click("button", "Open");
    await ada.see("The first ferry leaves at 6:10.");
    // Means something only now that the mail with the image has been shown.
    expect(asked.filter((address) => address.includes("img.example"))).toEqual([]);
    expect(await ada.page.title()).not.toBe("1");

    await ada.press("Escape");
    // The comma belongs to the label, which is why the header has it in quotes: there are two
    // labels, not three.
    await ada.click("link", "Trips, by sea");
    await ada.find("button", "Filters: 1");
    await ada.find("gridcell", "Inbox, Trips, by sea");
    await ada.click("gridcell", "Ann Lee");
    await ada.click("gridcell", "Re: Ferries");
    await ada.see("On Friday.");

    await ada.click("link", "Browse");
    await ada.click("radio", "Table");
    await ada.click("combobox", "Groups");
    await ada.click("option", "Grouped: source");
    await ada.click("gridcell", /^Mail archive/);
    await ada.find("gridcell", "Re: Ferries");
  },
);
