import { join } from "node:path";
import type { EventPackageMetadata } from "./event-package-metadata.ts";

export const EVALUATION_REPORT_FILENAME = "evaluation-report.json";
export const BLOCKS_CSV_FILENAME = "blocks.csv";
export const BLOCKS_DIFF_CSV_FILENAME = "blocks_diff.csv";

/** The folder that holds what one event did to a datastore, and where in it everything lies. */
export class EventPackage {
  readonly basePath: string;
  /** As the package was created with; it does not follow later changes of the file. */
  readonly metadata: EventPackageMetadata;

  constructor(basePath: string, metadata: EventPackageMetadata) {
    this.basePath = basePath;
    this.metadata = metadata;
  }

  get csvPath(): string {
    return join(this.basePath, BLOCKS_CSV_FILENAME);
  }

  get diffCsvPath(): string {
    return join(this.basePath, BLOCKS_DIFF_CSV_FILENAME);
  }

  get resourcesDir(): string {
    return join(this.basePath, "resources");
  }

  get metadataPath(): string {
    return join(this.basePath, "metadata.json");
  }

  get dataDir(): string {
    return join(this.basePath, "data");
  }

  get evaluationReportPath(): string {
    return join(this.basePath, EVALUATION_REPORT_FILENAME);
  }
}
