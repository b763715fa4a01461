import { mkdirSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";

type Said = string | readonly object[] | Readonly<Record<string, unknown>>;

/** The log of a Claude Code session in which these take turns: a person, then the assistant. Records are taken as they are. */
export function sessionLog(sessionId: string, said: readonly Said[]): string {
  const lines = said.map((content, index) => {
    const isRecord = typeof content === "object" && !Array.isArray(content);
    const type = index % 2 === 0 ? "user" : "assistant";
    const timestamp = new Date(Date.UTC(2025, 0, 1, 0, index)).toISOString();
    const record = isRecord ? content : { type, message: { role: type, content } };
    return JSON.stringify({ sessionId, uuid: `${sessionId}-${index}`, timestamp, ...record });
  });
  return `${lines.join("\n")}\n`;
}

export function writeHome(folder: string, files: Readonly<Record<string, string>>): void {
  for (const [path, text] of Object.entries(files)) {
    mkdirSync(dirname(join(folder, path)), { recursive: true });
    writeFileSync(join(folder, path), text);
  }
}
