/*
 * Imports two Markdown files into a test vault and compares the vault with both, first untouched
 * and then with an entry deleted. Both runs use the same input, so a change in the grade can come
 * only from the vault's blocks.
 */
import { join } from "node:path";
import { expect, it } from "vitest";
import { writeFiles } from "../../../features/import-v2/framework/testing/write-files.ts";
import {
  createTestVault,
  importInThread,
} from "../../../features/import-v2/pipeline/testing/import-worker-run.ts";
import { buildFidelityBlockTree } from "../vault/build-fidelity-block-tree.ts";
import { FidelityVaultQueries } from "../vault/fidelity-vault-queries.ts";
import { compareWithSource } from "./compare-with-source.ts";

it("compares an import of several files with all of them", async () => {
  const vault = await createTestVault();
  const folder = join(vault.folder, "source");
  writeFiles(folder, {
    "Tea.md": "# Tea\n\nBuy **green** tea.",
    "Trip.md": "# Trip\n\nSee the [map](https://example.org/map).",
  });
  const { datastoreGuid } = await importInThread(vault, "markdown", folder);
  // The block tree is read anew on each call. A tree built once would not show the deletion
  // further down.
  const compare = async () => {
    // The first file goes in as the source and the other as a further one, the split that
    // runAnalysis makes as well.
    const input = {
      datasourceName: "markdown",
      datastoreGuid: datastoreGuid!,
      vaultId: "vault-1",
      correlationId: "a",
      eventSequence: 1,
      eventPackagePath: null,
      evaluationReport: null,
      sourceFilePath: join(folder, "Tea.md"),
      furtherSourceFiles: [join(folder, "Trip.md")],
    };
    const queries = new FidelityVaultQueries(vault.client.db.raw);
    const buildBlockTree = (guid: string) => buildFidelityBlockTree(queries, guid);
    return compareWithSource(input, { buildBlockTree }, undefined);
  };
  const whole = await compare();
  expect(whole).toMatchObject({ overallGrade: "A", aggregate: { totalFiles: 2, overallPassed: true } });
  expect(whole.fileResults).toMatchObject([
    { fileName: "Tea.md", issues: [] },
    { fileName: "Trip.md", issues: [] },
  ]);
  expect(whole.categoryResults?.[0]?.label).toBe("All 2 records imported");

  // Removes the entry of one file and leaves the source alone, so one of two records has lost its
  // counterpart.
  vault.client.db.run("DELETE FROM block WHERE is_entry = 1 AND content LIKE '%Trip%'");
  const damaged = await compare();
  expect(damaged.overallGrade).not.toBe("A");
  expect(damaged.categoryResults?.[0]?.label).toBe("1 of 2 records imported");
});
