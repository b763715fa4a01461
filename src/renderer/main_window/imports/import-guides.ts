import type { Importer } from "./importers.ts";

/** What people need to know before they import something of a kind. */
export interface ImportGuide {
  /** What an import of it brings. */
  readonly brings: string;
  /** How the export comes out of its service, and into the window. */
  readonly steps: readonly string[];
  /** The file by which an unpacked export is known. */
  readonly mainFile?: {
    readonly name: string;
    readonly pattern: RegExp;
    /** "Conversations". */
    readonly holds: string;
  };
}

const GUIDES: Readonly<Record<string, ImportGuide>> = {
  chatgpt: {
    brings: "All conversations with their code, pictures and files",
    steps: [
      "In ChatGPT, open Settings, then Data controls, and choose Export data.",
      "You get a mail with a link. Open it within a day to download your export.",
      "Unpack what you have downloaded, and choose its folder here.",
    ],
    mainFile: {
      name: "conversations.json",
      pattern: /^conversations(-\d+)?\.json$/,
      holds: "Conversations",
    },
  },
};

export const guideOf = ({ id, name, supportedTypes }: Importer): ImportGuide =>
  GUIDES[id] ?? {
    brings: supportedTypes.map((type) => `.${type.replace(/^\./, "")}`).join(", "),
    steps: [`Have ${name} export your data.`, "Choose here what you get."],
  };
