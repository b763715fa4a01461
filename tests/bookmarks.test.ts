/*
 * Imports bookmarks from two kinds of sources and keeps them up to date: files that a browser
 * leaves in the home folder, and a web service played by a local server. Both tests change the
 * source between imports and read from the window how many bookmarks came or went. The counts
 * build on each other, so a step that is moved or dropped changes the numbers that later steps
 * expect.
 */
import { join } from "node:path";
import { it, onTestFinished } from "vitest";
import { writeFiles } from "../src/main/features/import-v2/framework/testing/write-files.ts";
import { TEST_TOKEN } from "../src/main/features/import-v2/pipeline/testing/import-worker-run.ts";
import { RaindropService } from "../src/main/features/import-v2/plugins/raindrop/testing/raindrop-service.ts";
import { tempFolder } from "../src/main/libs/testing/temp-folder.ts";
import { beginImport } from "./support/begin-import.ts";
import { openSecureStorage } from "./support/open-secure-storage.ts";
import { Person } from "./support/person.ts";
import { settleIn } from "./support/settled-in.ts";
import { startApplication } from "./support/start.ts";

/**
 * The date is the same for each bookmark, so they differ by name and address alone.
 */
const link = (name: string, url: string) => ({ type: "url", name, url, date_added: "13300000000000000" });
/**
 * Puts the given entries on the bookmarks bar and leaves the other root empty, which is why the
 * tree is opened at "Bookmarks bar" below.
 */
const toFile = (...children: object[]) =>
  JSON.stringify({ version: 1, roots: { bookmark_bar: { children }, other: { children: [] } } });

it("finds the bookmarks of browsers on this computer, and shows them in their folders", async () => {
  // The application gets this folder as its home, so it meets the two profiles written here and
  // not the browsers of whoever runs the tests.
  const home = tempFolder();
  const browser = join(home, ".config/google-chrome");
  const bread = link("Rye bread", "https://bread.example/rye");
  const recipes = { type: "folder", name: "Recipes", children: [bread] };
  writeFiles(browser, {
    "Default/Bookmarks": toFile(recipes),
    "Profile 1/Bookmarks": toFile(link("Work", "https://work.example/")),
  });
  const application = startApplication({ environment: { HOME: home } });
  const ada = new Person(await application.mainPage());
  await settleIn(ada);

  await beginImport(ada, "chromium-bookmarks");
  await ada.click("button", /^Google Chrome bookmarks, Default profile/);
  await ada.click("button", "Import");
  // Importing one profile must not count for the other: the first is now offered as an update, the
  // second still as a new import.
  await ada.find("button", "Update “Google Chrome bookmarks, Default profile”");
  await ada.find("button", "Import “Google Chrome bookmarks, Profile 1”");
  await ada.click("button", /^Open “/);
  await ada.click("treeitem", /^Bookmarks bar/);
  await ada.click("treeitem", /^Recipes/);
  await ada.click("treeitem", /^Rye bread/);
  await ada.find("link", "https://bread.example/rye");

  // The file is written anew as a whole. Rye bread stays and News is added, which makes the 2
  // bookmarks read after the update.
  writeFiles(browser, { "Default/Bookmarks": toFile(recipes, link("News", "https://news.example/")) });
  await ada.click("link", "Imports");
  // Clicked twice: the first click leads to the notice that deletions carry over, the second one
  // goes on from there.
  await ada.click("button", "Keep up to date");
  await ada.read("What you delete there leaves the vault, too.");
  await ada.click("button", "Keep up to date");
  await ada.click("link", /^Google Chrome bookmarks/, "right");
  await ada.click("menuitem", "About");
  // Starts the update by hand, so the test need not wait until it is due.
  await ada.click("button", /^Run Update of .* now$/);
  await ada.read("2 bookmarks");

  // Another profile only adds to it. What is deleted in its own one goes.
  await ada.click("link", /^Google Chrome bookmarks/, "right");
  await ada.click("menuitem", "Update now");
  await ada.read("What was deleted there is taken out.");
  // Pointing the update at another profile has to change the announcement. Entries missing in
  // Profile 1 say nothing about what was deleted in Default.
  await ada.fill("Folder", join(browser, "Profile 1"));
  await ada.read("Nothing is taken out.");
  await ada.click("button", "Update");
  await ada.read("Added 1 bookmark");
  // The vault holds Rye bread, News and Work by now. Default loses News, so 1 is removed and 2
  // remain. Work stays although Default never had it, because it came from the other profile.
  writeFiles(browser, { "Default/Bookmarks": toFile(recipes) });
  await ada.click("link", /^Google Chrome bookmarks/, "right");
  await ada.click("menuitem", "About");
  await ada.click("button", /^Run Update of .* now$/);
  await ada.read("Google Chrome bookmarks, Default profile is up to date: 1 removed");
  await ada.read("2 bookmarks");
});

it("fetches the bookmarks that a service has, and again what is new there", async () => {
  const service = new RaindropService();
  await service.start();
  onTestFinished(() => service.stop());
  // Address and collection are the same for each bookmark, so just the number, the title and the
  // highlight's id tell them apart. Bookmarks that share an address must still be counted one by
  // one.
  const bookmark = (_id: number, title: string) => ({
    _id,
    title,
    link: "https://bread.example/",
    created: "2024-05-01T08:00:00Z",
    note: "With caraway",
    excerpt: "All about rye",
    collection: { $id: 1 },
    highlights: [{ _id: `h${_id}`, text: "Bake it for an hour", note: "Or longer" }],
  });
  service.collections = [{ _id: 1, title: "Recipes" }];
  service.bookmarks = [bookmark(1, "Rye bread")];
  const application = startApplication({ environment: service.environment });
  const ada = new Person(await application.mainPage());
  await settleIn(ada);
  await openSecureStorage(ada.page);

  await beginImport(ada, "raindrop");
  await ada.click("button", "Add token for Raindrop");
  // A wrong token can be entered without complaint. It is noticed when it is used, first by the
  // test of the token and then by the import itself.
  await ada.fill("Your token for Raindrop", "wrong");
  await ada.press("Enter");
  await ada.click("button", "Test the token for Raindrop");
  await ada.read("Raindrop doesn’t accept this token any more.");
  await ada.click("button", "Import");
  await ada.read("The service doesn’t accept the token.");

  await ada.click("button", "Check the token");
  await ada.click("button", "More about the token for Raindrop");
  await ada.click("menuitem", "Change");
  await ada.fill("Your token for Raindrop", TEST_TOKEN);
  await ada.press("Enter");
  await ada.click("button", "Import");
  await ada.click("button", /^Open “/);
  await ada.click("treeitem", /^Recipes/);
  await ada.click("treeitem", /^Rye bread/);
  await ada.find("link", "https://bread.example/");
  await ada.read("With caraway");

  // The first bookmark stays in the list, so the count of 2 shows that it is not added a second
  // time.
  service.bookmarks = [...service.bookmarks, bookmark(2, "Soup"), bookmark(3, "Stew")];
  await beginImport(ada, "raindrop");
  await ada.click("button", "Update");
  await ada.read("Added 2 bookmarks");

  // The service goes down at the moment the bookmarks are requested, while requests for other
  // paths pass. The update has thus begun when the connection breaks, and it has to wait instead
  // of failing.
  service.intercept = (request) => (request.startsWith("/raindrops") ? service.stop() : undefined);
  await beginImport(ada, "raindrop");
  await ada.click("button", "Update");
  await ada.read("Waiting for the internet connection");
  // Nothing brings the service back, so the waiting import has to be ended by hand.
  await ada.click("button", /^Cancel the import of/);
  await ada.read("Cancelled");
});
