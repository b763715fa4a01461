import { Info } from "lucide-react";
import { Popover } from "../primitives/popover.tsx";
import { hrefTo } from "../routing/route.ts";
import { SETTINGS_SECTIONS, type SettingsSection } from "../settings/sections.ts";
import type { MeaningLack } from "./search-by-meaning.ts";

const REASONS: Readonly<Record<MeaningLack, string>> = {
  off: "Searching by meaning is switched off. It also finds texts that say it in other words.",
  "nothing-ready": "Nothing in this vault is ready to be searched by meaning yet.",
  "no-answer": "The model that compares meanings does not answer at the moment.",
  locked:
    "The key for the service that compares meanings can’t be read: this computer’s key storage is locked.",
};

/** Says that only words were compared, and why. */
export const MeaningLackNote = ({ lack }: { lack: MeaningLack }) => (
  <Popover
    label="Why by word alone"
    align="start"
    className="w-72"
    trigger={
      <button
        type="button"
        className="flex shrink-0 items-center gap-1 rounded text-text-tertiary hover:text-text-primary"
      >
        <Info aria-hidden className="size-3.5" />
        Found by word alone
      </button>
    }
  >
    <p className="leading-6 text-pretty">{REASONS[lack]}</p>
    <MeaningSettingsLink />
  </Popover>
);

/** Leads to where searching by meaning is set up. */
export function MeaningSettingsLink() {
  const sections: readonly SettingsSection[] = SETTINGS_SECTIONS;
  const section = sections.find(({ title }) => title === "Search by meaning");
  if (!section) return null;
  return (
    <a
      href={hrefTo(`/settings/${section.id}`)}
      className="mt-2 inline-block rounded text-text-link underline underline-offset-2"
    >
      Set up search by meaning
    </a>
  );
}
