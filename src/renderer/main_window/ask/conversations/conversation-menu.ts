/*
 * Builds the menu of a single conversation. Archiving acts at once, as `setArchived` offers to
 * undo it, while renaming and deleting only raise a question that a dialog then carries out.
 */
import { Archive, ArchiveRestore, Pencil, Trash2 } from "lucide-react";
import type { AgentThreadSummary } from "../../../../../shared/agent/agent-threads.ts";
import type { MenuGroups } from "../../primitives/menu.tsx";
import { setArchived } from "./change-conversation.ts";
import { askAboutConversation } from "./conversation-question.ts";

export function conversationMenu(thread: AgentThreadSummary): MenuGroups {
  // Any other status counts as being in the list, and so offers to archive.
  const isArchived = thread.status === "archived";
  return [
    [{ label: "Rename", icon: Pencil, onSelect: () => askAboutConversation({ kind: "rename", thread }) }],
    [
      isArchived
        ? {
            ...{ label: "Take out of the archive", icon: ArchiveRestore },
            onSelect: () => void setArchived(thread, false),
          }
        : { label: "Archive", icon: Archive, onSelect: () => void setArchived(thread, true) },
      {
        ...{ label: "Delete", icon: Trash2, danger: true },
        onSelect: () => askAboutConversation({ kind: "delete", thread }),
      },
    ],
  ];
}
