/*
 * Shows one piece of own writing, a project document or a conversation, by handing its parts to
 * the same component that shows entries. The kind picks the icon and the source name, and the
 * marked pieces of title and excerpt become highlighted text.
 */
import { FolderKanban, MessagesSquare } from "lucide-react";
import { EntryLines } from "../reading/entry-lines.tsx";
import { textOf } from "./hits.ts";
import { MarkedText } from "./marked-text.tsx";
import type { OwnWriting } from "./own-writing.ts";

interface OwnWritingLinesProps {
  readonly writing: OwnWriting;
  readonly isPassage?: boolean;
}

const KINDS = {
  document: { icon: FolderKanban, name: "Project" },
  conversation: { icon: MessagesSquare, name: "Conversation" },
};

/** What was written here looks like an entry of the vault. */
export function OwnWritingLines({ writing, isPassage = false }: OwnWritingLinesProps) {
  // A writing found by its title has no excerpt, and its text is then left empty.
  const { kind, title, excerpt, time } = writing;
  const { icon: Icon, name } = KINDS[kind];
  return (
    <EntryLines
      icon={<Icon aria-hidden className="size-4" />}
      title={<MarkedText pieces={title} />}
      fullTitle={textOf(title)}
      text={excerpt ? <MarkedText pieces={excerpt} /> : ""}
      source={name}
      time={time}
      isPassage={isPassage}
    />
  );
}
