interface Titled {
  readonly content: string;
  readonly metadata?: unknown;
}

const LONGEST_TITLE = 160;

/** How an entry is called. Pages without a title are known by their address. */
export function titleOf({ content, metadata }: Titled): string {
  const [line = ""] = (content.trim() || addressOf(metadata)).split("\n", 1);
  return line.length > LONGEST_TITLE ? `${line.slice(0, LONGEST_TITLE)}…` : line || "Untitled";
}

function addressOf(metadata: unknown): string {
  const { entity } = (metadata ?? {}) as {
    entity?: { type?: string; properties?: { url?: unknown } };
  };
  const url = entity?.type === "Bookmark" && entity.properties?.url;
  return typeof url === "string" ? url : "";
}
