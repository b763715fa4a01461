/*
 * Lists the files that were attached to a conversation and those that were written for a project.
 * Both components request their files over IPC, draw a SideRow for each and show nothing when
 * there are none. Attached also merges the files it gets with the attachments of the questions on
 * screen, so that each thing appears once.
 */
import { keepPreviousData, useQuery } from "@tanstack/react-query";
import { FileText } from "lucide-react";
import type { MessageAttachment } from "../../../../../shared/agent/message-attachment.ts";
import { AgentIpcChannel } from "../../../../../shared/channels/agent.ts";
import { formatBytes } from "../../../../../shared/format-bytes.ts";
import { ask } from "../../bridge/ask.ts";
import { fileAt } from "../../content/media/any-file.ts";
import { openInProgram } from "../../content/media/file-deeds.ts";
import { menuOf } from "../../deeds/menu-of.ts";
import { useVault } from "../../queries/vault-context.ts";
import { iconOf } from "../transcript/attached-things.tsx";
import { openAttached, toFile } from "../transcript/open-attached.ts";
import { SideRow } from "./side-row.tsx";
import { SideSection } from "./side-section.tsx";

/**
 * Tells whether two attachments are the same thing, and serves as the key of the row. The name
 * counts only where there is neither a grantId nor a blockId.
 */
const keyOfAttached = ({ grantId, blockId, name }: MessageAttachment): string => grantId ?? blockId ?? name;

/** A question that was asked anew has a copy of its file. */
const describeContent = ({ name, sizeBytes }: MessageAttachment): string => `${sizeBytes} ${name}`;

interface AttachedProps {
  readonly threadId: string;
  /** What went with the questions that one can see. */
  readonly ofQuestions: readonly MessageAttachment[];
}

/** Each thing once, with the files of questions that were summed up. */
export function Attached({ threadId, ofQuestions }: AttachedProps) {
  // The number of attachments is in the key so that a question with a new one leads to a new
  // request. Until the answer is there, the earlier files stay on screen.
  const { data: files = [] } = useQuery({
    queryKey: ["attached-files", threadId, ofQuestions.length],
    queryFn: () => ask(AgentIpcChannel.LIST_ATTACHED_FILES, { threadId }),
    staleTime: 0,
    placeholderData: keepPreviousData,
  });
  const shown = new Set(ofQuestions.map(describeContent));
  // A copy can differ in its grantId, so files are compared by size and name here. A file of 1200
  // bytes called notes.md is left out when a question on screen has one just like it.
  const others = files.filter((file) => !shown.has(describeContent(file)));
  const all = [...others, ...ofQuestions].map((each) => [keyOfAttached(each), each] as const);
  // For a key that occurs twice, a Map keeps the first place but the last value. Others a and b
  // with a question's b and c give a, b, c, where b is the one from the question.
  const attachments = [...new Map(all).values()];
  if (attachments.length === 0) return null;
  // An attachment without a grantId can be opened but has no menu. The size is compared with
  // undefined, so that an empty file still shows its size.
  return (
    <SideSection title="Attached">
      <ul>
        {attachments.map((attachment) => (
          <SideRow
            key={keyOfAttached(attachment)}
            icon={iconOf(attachment)}
            name={attachment.name}
            note={attachment.sizeBytes !== undefined && formatBytes(attachment.sizeBytes)}
            onOpen={() => void openAttached(attachment)}
            menu={attachment.grantId ? menuOf("file", toFile(attachment)) : undefined}
          />
        ))}
      </ul>
    </SideSection>
  );
}

interface WrittenFilesProps {
  readonly projectId: string;
  /** With each answer there may be more. */
  readonly latestMessageId: string | undefined;
}

/** What the agent of a project has written, for all conversations of the project. */
export function WrittenFiles({ projectId, latestMessageId }: WrittenFilesProps) {
  const { id: vaultId } = useVault();
  // latestMessageId isn't sent along; it is only in the key, so that the files are asked for again
  // once a message is added.
  const { data: files = [] } = useQuery({
    queryKey: ["written-files", vaultId, projectId, latestMessageId],
    queryFn: () => ask(AgentIpcChannel.LIST_WRITTEN_FILES, { vaultId, projectId }),
    staleTime: 0,
    placeholderData: keepPreviousData,
  });
  if (files.length === 0) return null;
  return (
    <SideSection title="Written for this project">
      <ul>
        {files.map(({ name, path, sizeBytes }) => {
          // One object serves both the click and the menu, so both act on the same path.
          const file = fileAt({ path, target: { type: "physical", path } }, name);
          return (
            <SideRow
              key={path}
              icon={FileText}
              name={name}
              note={sizeBytes !== null && formatBytes(sizeBytes)}
              onOpen={() => void openInProgram(file)}
              menu={menuOf("file", file)}
            />
          );
        })}
      </ul>
    </SideSection>
  );
}
