/*
 * Two stored files share one name, and the lookups run in order on one instance: the link that
 * first finds a file claims it for the later ones.
 */
import { expect, it } from "vitest";
import type { EarlierSource } from "../../../shared/source-files/earlier-source.ts";
import { EarlierFiles } from "./earlier-files.ts";

it("gives each link its own file, and all texts with the same link the same one", () => {
  const bills = ["2023", "2024"].map((year) => ({
    blockUid: year,
    file: {
      component_id: year,
      entity_type: "Document",
      entity_properties: { filename: "Invoice.pdf", resource_uri: `res://${year}.pdf` },
    },
  }));
  const source = { listStoredFiles: () => bills, keepStoredFile() {} } as unknown as EarlierSource;
  const files = new EarlierFiles(source);
  const find = (link: string, block: string) =>
    files.find({ link, isEmbedded: false, isByName: false }, "Bills.md", block)?.component_id;
  expect(find("2023/Invoice.pdf", "new")).toBe("2023");
  expect(find("2023/Invoice.pdf", "2023")).toBe("2023");
  expect(find("2024/Invoice.pdf", "2024")).toBe("2024");
  // The name fits, but both files already belong to other links by now, so this link gets none.
  expect(find("2025/Invoice.pdf", "2024")).toBeUndefined();
});
