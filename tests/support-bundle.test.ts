/*
 * Has a person create a support bundle, look into one of its parts, leave out the picture of the
 * window and save the rest as a zip file. The test then reads that file back and compares the
 * names in it with what was chosen. Prepared answers stand in for the dialogs on the way.
 */
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, it } from "vitest";
import { tempFolder } from "../src/main/libs/testing/temp-folder.ts";
import { readZip } from "../src/main/services/archive/testing/read-zip.ts";
import { Person } from "./support/person.ts";
import { settleIn } from "./support/settled-in.ts";
import { startApplication } from "./support/start.ts";

it("Somebody with a problem looks through a support bundle and saves what others may see", async () => {
  const folder = tempFolder();
  const dialogs = join(folder, "dialogs.json");
  const saved = join(folder, "help.zip");
  // The first entry answers with a choice, the second with the path at which the test later reads
  // the file.
  writeFileSync(
    dialogs,
    JSON.stringify({ "Support Bundle": "Save as File", "Save support bundle": [saved] }),
  );
  const application = startApplication({ environment: { KESTRUNE_E2E_DIALOGS: dialogs } });
  const ada = new Person(await application.mainPage());
  await settleIn(ada);
  await ada.click("link", "Settings");
  await ada.click("link", "Help");
  await ada.click("button", "Create a support bundle");
  await ada.click("button", "State of the vault’s database");
  await ada.read('"integrityCheck": "ok"');
  await ada.press("Escape");
  await ada.click("checkbox", "Include Picture of this window");
  // Whoever looks at something else meanwhile finds their choice again.
  await ada.click("link", "Home");
  // “Create a support bundle” isn't clicked again, so the bundle has to outlast the visit to
  // another page, along with the cleared checkbox.
  await ada.click("link", "Settings");
  await ada.click("link", "Help");
  await ada.click("button", "Save as a file");
  await ada.read("The support bundle is saved.");
  const names = [...readZip(saved).keys()];
  expect(names).toContain("lancedb-selftest.json");
  // It's enough that some log is there, whatever its name.
  expect(names.filter((name) => name.startsWith("logs/"))).not.toEqual([]);
  expect(names).not.toContain("screenshot.png");
  await ada.find("button", "Create a support bundle");
});
