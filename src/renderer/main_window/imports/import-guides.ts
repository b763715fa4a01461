import type { Importer } from "./importers.ts";

/** What people need to know before they import something of a kind. */
export interface ImportGuide {
  /** How the export comes out of its service. */
  readonly howToGet: string;
  /** What an import of it brings. */
  readonly brings: string;
  /** The file by which an unpacked export is known. */
  readonly mainFile?: { readonly name: string; readonly pattern: RegExp };
}

const GUIDES: Readonly<Record<string, ImportGuide>> = {
  chatgpt: {
    howToGet:
      "In ChatGPT, open Settings, Data controls, and choose Export data. You get a link by mail. Unpack what you download, and choose its folder here.",
    brings: "All conversations with their code, pictures and files",
    mainFile: { name: "conversations.json", pattern: /^conversations(-\d+)?\.json$/ },
  },
};

export const guideOf = ({ id, name, supportedTypes }: Importer): ImportGuide =>
  GUIDES[id] ?? {
    howToGet: `Have ${name} export your data, and choose what you get here.`,
    brings: supportedTypes.map((type) => `.${type.replace(/^\./, "")}`).join(", "),
  };
