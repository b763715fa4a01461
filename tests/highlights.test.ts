/*
 * Imports Readwise highlights from a CSV table and then, with a token, highlights and articles
 * from a local service that plays Readwise. The test changes what the service holds between runs,
 * so that updates find additions and later a large loss. Each step builds on the sources left by
 * the one before, and the document counts add up across them. The last part checks that a
 * scheduled update doesn't carry out a large removal unasked.
 */
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { it, onTestFinished } from "vitest";
import { TEST_TOKEN } from "../src/main/features/import-v2/pipeline/testing/import-worker-run.ts";
import { ReadwiseService } from "../src/main/features/import-v2/plugins/readwise/testing/readwise-service.ts";
import { beginImport } from "./support/begin-import.ts";
import { openSecureStorage } from "./support/open-secure-storage.ts";
import { Person } from "./support/person.ts";
import { settleIn } from "./support/settled-in.ts";
import { startApplication } from "./support/start.ts";

const DAY = "2024-05-01T08:00:00Z";
const DATES = { highlighted_at: DAY, created_at: DAY, updated_at: DAY };

const BOOK = {
  user_book_id: 1,
  title: "The Rye Book",
  author: "Ann",
  category: "books",
  document_note: "From Bo",
  highlights: [
    {
      id: 11,
      text: "Bake it for an hour.",
      note: "Or longer",
      color: "blue",
      tags: [{ name: "bread" }],
      ...DATES,
    },
  ],
};
const ARTICLE = {
  id: "a",
  parent_id: null,
  category: "article",
  title: "On caraway",
  author: "Bo",
  tags: {},
  ...DATES,
  source_url: "https://bread.example/caraway",
  html_content:
    '<article><h2>Taste</h2><p>It is <b>warm</b> &amp; sharp.</p><ul><li>In bread</li><li>In soup</li></ul><p><img src="https://bread.example/a.png" alt="Seeds"></p></article>',
};
/**
 * Belongs to the article through `parent_id`. Its text runs across a bold word and an escaped
 * ampersand in the article's HTML, so it only matches there once markup and entities are resolved.
 */
const MARKED = { id: "h", parent_id: "a", category: "highlight", title: "warm & sharp", tags: {}, ...DATES };

it("fetches highlights and whole articles, and later what is new", async () => {
  const service = new ReadwiseService();
  await service.start();
  onTestFinished(() => service.stop());
  service.books = [BOOK];
  // The highlight comes before the article it belongs to, so the import can't rely on parents
  // arriving first.
  service.documents = [MARKED, ARTICLE];
  const application = startApplication({ environment: service.environment });
  const ada = new Person(await application.mainPage());
  await settleIn(ada);
  await openSecureStorage(ada.page);

  // The table is imported while no token has been given, which shows that this way works without
  // one.
  const table = join(application.userDataFolder, "highlights.csv");
  writeFileSync(table, "Highlight,Book Title,Book Author\nIt keeps for days.,Rye at home,Cy");
  await beginImport(ada, "readwise");
  await ada.find("button", "Add token for Readwise");
  await ada.drop(table);
  await ada.click("button", "Import");
  await ada.click("link", /^Readwise/);
  await ada.click("treeitem", /^Rye at home/);
  await ada.read("It keeps for days.");

  await beginImport(ada, "readwise");
  await ada.click("button", "Add token for Readwise");
  await ada.fill("Your token for Readwise", TEST_TOKEN);
  await ada.press("Enter");
  // The choice between highlights and articles appears once the token is accepted.
  await ada.find("radio", "Highlights");
  await ada.click("button", "Import");
  await ada.click("link", /^Readwise highlights/);
  await ada.click("treeitem", /^The Rye Book/);
  await ada.read("From Bo");
  await ada.read("Or longer");

  await beginImport(ada, "readwise");
  await ada.click("radio", "Articles");
  await ada.click("button", "Import");
  await ada.click("link", /^Readwise articles/);
  await ada.click("treeitem", /^On caraway/);
  await ada.read("It is warm & sharp.");

  // Both are copies of the article under other ids. Together with the first they make the 3
  // documents read below; the highlight in the list isn't counted as one.
  const further = ["On dill", "On cress"].map((title) => ({ ...ARTICLE, id: title, title }));
  service.documents = [...service.documents, ...further];
  await beginImport(ada, "readwise");
  await ada.click("radio", "Articles");
  await ada.click("button", "Update");
  await ada.read("Added 2 documents");
  await ada.click("button", "Keep up to date");
  await ada.click("button", "Keep up to date");
  await ada.click("link", /^Readwise articles/, "right");
  await ada.click("menuitem", "About");
  await ada.click("button", /^Run Update of .* now$/);
  await ada.read("3 documents");

  // Keeps the list of 3 articles and one highlight, to return to it after the 60 further ones.
  const { documents } = service;
  const more = Array.from({ length: 60 }, (_, id) => ({ ...ARTICLE, id: `more-${id}` }));
  service.documents = [...documents, ...more];
  await ada.click("button", /^Run Update of .* now$/);
  await ada.read("63 documents");
  // Takes 60 of 63 articles away at once. The scheduled run stops and asks for confirmation by
  // hand instead of emptying most of the source.
  service.documents = documents;
  await ada.click("button", /^Run Update of .* now$/);
  await ada.read("update again by hand and confirm the removal.");
  await ada.click("link", "Imports");
  // The removal goes through only with this box ticked before the import is tried again.
  await ada.click("checkbox", /^Yes, take out/);
  await ada.click("button", "Try again");
  await ada.read("Removed ");
});
