/*
 * Narrows the shared package building to rendered files whose names end in `.csv`, and supplies
 * the texts it logs.
 */
import { PackageBuilder } from "./package-builder.ts";

export class CsvPackageBuilder extends PackageBuilder {
  constructor() {
    super({
      format: "csv",
      extension: ".csv",
      noneText: "No CSV files to package",
      skipText: "Failed to package CSV file, skipping",
      someFailedText: "Some CSV files failed to package",
      assembledText: "CSV package assembled",
    });
  }
}
