/*
 * Narrows the shared package building to rendered files whose names end in `.md`, and supplies the
 * texts it logs.
 */
import { PackageBuilder } from "./package-builder.ts";

export class MarkdownPackageBuilder extends PackageBuilder {
  constructor() {
    super({
      format: "markdown",
      extension: ".md",
      noneText: "No markdown files to package",
      skipText: "Failed to package file, skipping",
      someFailedText: "Some files failed to package",
      assembledText: "Markdown package assembled",
    });
  }
}
