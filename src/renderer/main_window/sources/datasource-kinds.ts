import {
  AudioLines,
  Bookmark,
  BookOpen,
  Calendar,
  CodeXml,
  Contact,
  Database,
  FileText,
  FileType,
  FolderTree,
  Hash,
  Highlighter,
  type LucideIcon,
  Mail,
  MessageCircle,
  MessageSquareText,
  Network,
  NotebookText,
  Send,
  SquareTerminal,
  StickyNote,
  Table,
} from "lucide-react";

/** What people call a kind of source and the entries at its top. */
export interface DatasourceKind {
  readonly name: string;
  readonly icon: LucideIcon;
  /** "conversation", "conversations". */
  readonly entry: readonly [one: string, many: string];
}

const CONVERSATIONS = ["conversation", "conversations"] as const;
const CHATS = ["chat", "chats"] as const;
const NOTES = ["note", "notes"] as const;
const DOCUMENTS = ["document", "documents"] as const;
const BOOKMARKS = ["bookmark", "bookmarks"] as const;
const CONTACTS = ["contact", "contacts"] as const;
const MESSAGES = ["message", "messages"] as const;
const TRANSCRIPTS = ["transcript", "transcripts"] as const;

const KINDS = new Map<string, DatasourceKind>(
  Object.entries({
    chatgpt: { name: "ChatGPT", icon: MessageSquareText, entry: CONVERSATIONS },
    claude: { name: "Claude", icon: MessageSquareText, entry: CONVERSATIONS },
    "codex-local": { name: "Codex", icon: SquareTerminal, entry: CONVERSATIONS },
    "claude-code-local": { name: "Claude Code", icon: CodeXml, entry: CONVERSATIONS },
    imessage: { name: "iMessage", icon: MessageCircle, entry: CHATS },
    telegram: { name: "Telegram", icon: Send, entry: CHATS },
    "x-twitter": { name: "X", icon: Hash, entry: ["post", "posts"] },
    mbox: { name: "Mail archive", icon: Mail, entry: MESSAGES },
    "outlook-pst": { name: "Outlook", icon: Mail, entry: MESSAGES },
    "apple-notes": { name: "Apple Notes", icon: StickyNote, entry: NOTES },
    evernote: { name: "Evernote", icon: NotebookText, entry: NOTES },
    obsidian: { name: "Obsidian", icon: Network, entry: NOTES },
    "roam-research": { name: "Roam Research", icon: Network, entry: ["page", "pages"] },
    markdown: { name: "Markdown", icon: FileText, entry: DOCUMENTS },
    word: { name: "Word", icon: FileType, entry: DOCUMENTS },
    pdf: { name: "PDF", icon: BookOpen, entry: DOCUMENTS },
    csv: { name: "CSV", icon: Table, entry: ["row", "rows"] },
    filesystem: { name: "Files and folders", icon: FolderTree, entry: ["file", "files"] },
    otter: { name: "Otter", icon: AudioLines, entry: TRANSCRIPTS },
    "otter-docx": { name: "Otter (Word export)", icon: AudioLines, entry: TRANSCRIPTS },
    "chromium-bookmarks": { name: "Browser bookmarks", icon: Bookmark, entry: BOOKMARKS },
    raindrop: { name: "Raindrop", icon: Bookmark, entry: BOOKMARKS },
    readwise: { name: "Readwise", icon: Highlighter, entry: ["highlight", "highlights"] },
    "vcf-contacts": { name: "Contact cards", icon: Contact, entry: CONTACTS },
    "apple-contacts-archive": { name: "Apple Contacts", icon: Contact, entry: CONTACTS },
    "ics-calendar": { name: "Calendar", icon: Calendar, entry: ["event", "events"] },
  }),
);

/** A kind that the window doesn't know yet is called by its own name. */
export function kindOf(datasourceName: string): DatasourceKind {
  return (
    KINDS.get(datasourceName) ?? {
      name: toWords(datasourceName),
      icon: Database,
      entry: ["entry", "entries"],
    }
  );
}

function toWords(name: string): string {
  const words = name.replaceAll(/[-_]+/g, " ").trim();
  return words.charAt(0).toUpperCase() + words.slice(1);
}
