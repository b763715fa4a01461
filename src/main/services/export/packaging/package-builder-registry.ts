/*
 * Keeps one package builder for each format and finds it by the format's name or by an alias.
 */
import { resolveFormatAlias } from "../transform/format-aliases.ts";
import type { PackageBuilder } from "./package-builder.ts";

/** Who assembles the packages of which format. */
export class PackageBuilderRegistry {
  readonly #builders = new Map<string, PackageBuilder>();

  register(builder: PackageBuilder): void {
    // A later builder for the same format replaces the earlier one.
    this.#builders.set(builder.format, builder);
  }

  getBuilder(format: string): PackageBuilder | undefined {
    // The name as given comes first, so a registered format wins over an alias.
    return this.#builders.get(format) ?? this.#builders.get(this.resolveAlias(format) ?? "");
  }

  hasBuilder(format: string): boolean {
    return this.getBuilder(format) !== undefined;
  }

  getRegisteredFormats(): string[] {
    return [...this.#builders.keys()];
  }

  resolveAlias(alias: string): string | undefined {
    return resolveFormatAlias(alias);
  }
}
