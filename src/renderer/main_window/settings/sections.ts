/*
 * Defines the sections of the settings in one constant list and finds a section by the name in a
 * route. The type of the ids is derived from that list, so a new entry extends it by itself.
 * findSection maps names to entries and falls back on the first, so it has a result for every
 * input.
 */
import {
  BookOpenText,
  Bot,
  Brain,
  Cable,
  CalendarClock,
  CircleUser,
  HardDrive,
  Info,
  LifeBuoy,
  type LucideIcon,
  ScanSearch,
  SunMoon,
} from "lucide-react";

/**
 * The shape that each entry of the list is checked against.
 */
export interface SettingsSection {
  /** As the route names it. */
  readonly id: string;
  readonly title: string;
  readonly icon: LucideIcon;
  /** Further words by which it is found. */
  readonly keywords: string;
}

/**
 * The first entry is also the fallback of findSection, so moving another to the top changes where
 * unknown names lead. "as const" keeps each id as a literal type, while "satisfies" checks the
 * shape without widening the ids to string. Ids are compared with a lowercased name, so they have
 * to be lowercase themselves.
 */
export const SETTINGS_SECTIONS = [
  { id: "profile", title: "Profile", icon: CircleUser, keywords: "name photo picture mail address" },
  {
    id: "appearance",
    title: "Appearance",
    icon: SunMoon,
    keywords: "theme dark light colours text size zoom",
  },
  { id: "reading", title: "Reading", icon: BookOpenText, keywords: "links pictures videos media references" },
  {
    id: "models",
    title: "Models",
    icon: Brain,
    keywords: "language llm api keys openai gemini anthropic xai claude gpt gemma gguf lm studio server",
  },
  {
    id: "meaning",
    title: "Search by meaning",
    icon: ScanSearch,
    keywords: "semantic embedding vectors model gguf gemini openai cloud privacy",
  },
  {
    id: "assistant",
    title: "Assistant",
    icon: Bot,
    keywords:
      "agents tools instructions rights permissions allowed approvals spending cost money budget limit ai",
  },
  {
    id: "connections",
    title: "Connections",
    icon: Cable,
    keywords:
      "services accounts tokens api keys secrets sign in telegram bot phone chat mcp claude desktop code codex",
  },
  { id: "schedules", title: "Schedules", icon: CalendarClock, keywords: "work tasks automatic cron" },
  {
    id: "data",
    title: "Your data",
    icon: HardDrive,
    keywords: "folder delete clear reset storage web link previews internet",
  },
  {
    id: "help",
    title: "Help",
    icon: LifeBuoy,
    keywords: "support bundle diagnostics logs debug problems errors",
  },
  { id: "about", title: "About", icon: Info, keywords: "version update release notes" },
] as const satisfies readonly SettingsSection[];

/**
 * A union of the literal ids, "profile" | "appearance" and so on.
 */
export type SettingsSectionId = (typeof SETTINGS_SECTIONS)[number]["id"];

/** The section of "/settings/help", or of the older "/settings?tab=logs"; the first where none is named. */
export function findSection(name: string | undefined): (typeof SETTINGS_SECTIONS)[number] {
  // Case does not matter: "Logs" becomes "help" and "Models" becomes "models". Without a name this
  // is undefined and matches no section.
  const wanted = name?.toLowerCase() === "logs" ? "help" : name?.toLowerCase();
  return SETTINGS_SECTIONS.find(({ id }) => id === wanted) ?? SETTINGS_SECTIONS[0];
}
