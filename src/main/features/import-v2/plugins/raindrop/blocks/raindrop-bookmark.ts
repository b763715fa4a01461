export type RaindropSourceMode = "csv" | "api";

/** One bookmark, whichever way it came. Texts are trimmed, and empty where there is none. */
export interface RaindropBookmark {
  readonly id: string;
  readonly title: string;
  readonly note: string;
  readonly excerpt: string;
  readonly url: string;
  /** From the topmost folder down. */
  readonly folderPath: readonly string[];
  readonly tags: readonly string[];
  /** As the service writes it. */
  readonly created: string;
  readonly lastUpdate?: string | undefined;
  /** The address of a picture. */
  readonly cover: string;
  /** As the source holds them. */
  readonly highlights: string;
  readonly highlightItems?: readonly RaindropHighlight[] | undefined;
  readonly favorite: boolean;
  readonly sourceMode: RaindropSourceMode;
  /** In the exported table, whose header is row 1. */
  readonly rowNumber?: number;
  readonly collectionId?: number | undefined;
  readonly domain?: string | undefined;
  readonly type?: string | undefined;
  /** The copy of the page that the service keeps. */
  readonly cache?: unknown;
  readonly media?: readonly unknown[] | undefined;
  /** What was uploaded in place of a link. */
  readonly file?: Readonly<Record<string, unknown>> | undefined;
}

export interface RaindropHighlight {
  readonly id: string;
  readonly text: string;
  readonly note?: string | undefined;
  readonly color?: string | undefined;
  readonly created?: string | undefined;
  readonly tags?: readonly string[] | undefined;
  readonly link?: string | undefined;
  readonly title?: string | undefined;
}
