/*
 * Shows one section of the settings next to a list of links to all of them. The address decides
 * what is open: the route yields a section id, the id picks a component from a table, and the same
 * id marks the current link. A click on a link only changes the address, so the choice comes back
 * through the route and isn't held in state here.
 */
import type { ComponentType } from "react";
import { ScreenBoundary } from "../frame/screen-boundary.tsx";
import { MeaningSettings } from "../meaning/meaning-settings.tsx";
import { cx } from "../primitives/cx.ts";
import { useKeptScroll } from "../primitives/kept-scroll.ts";
import { Screen } from "../primitives/screen.tsx";
import { hrefTo, useRoute } from "../routing/route.ts";
import { AboutSettings } from "./about-settings.tsx";
import { AppearanceSettings } from "./appearance-settings.tsx";
import { AssistantSettings } from "./assistant/assistant-settings.tsx";
import { ConnectionSettings } from "./connections/connection-settings.tsx";
import { DataSettings } from "./data/data-settings.tsx";
import { HelpSettings } from "./help/help-settings.tsx";
import { ModelSettings } from "./models/model-settings.tsx";
import { ProfileSettings } from "./profile/profile-settings.tsx";
import { ReadingSettings } from "./reading-settings.tsx";
import { ScheduleSettings } from "./schedules/schedule-settings.tsx";
import { findSection, SETTINGS_SECTIONS, type SettingsSectionId } from "./sections.ts";

/**
 * The type demands a page for each section id, so an id that is added to the sections fails the
 * type check until it has one here. Pages get no props.
 */
const PAGES: Readonly<Record<SettingsSectionId, ComponentType>> = {
  profile: ProfileSettings,
  appearance: AppearanceSettings,
  reading: ReadingSettings,
  models: ModelSettings,
  meaning: MeaningSettings,
  assistant: AssistantSettings,
  connections: ConnectionSettings,
  schedules: ScheduleSettings,
  data: DataSettings,
  help: HelpSettings,
  about: AboutSettings,
};

/**
 * The scrolling element has the section id as its key: React builds it anew for another section,
 * where it would otherwise reuse the element along with its scroll position.
 */
export default function SettingsScreen() {
  const { parts, params } = useRoute();
  // The path goes first: "/settings/models" opens "models" whatever the tab parameter says, which
  // counts only when the path ends before a section.
  const { id, title } = findSection(parts[1] ?? params.tab);
  const Page = PAGES[id];
  // A missing field joins as an empty piece, so "models" gives "settings/models/", and with a
  // field "x" it is "settings/models/x".
  const scroller = useKeptScroll(["settings", id, params.field].join("/"));
  return (
    <Screen title={`${title}, Settings`} heading="Settings" width="full">
      <div className="@container h-full">
        <div className="flex h-full flex-col @2xl:flex-row">
          <Sections shown={id} />
          <div
            key={id}
            ref={scroller}
            data-scrolls
            tabIndex={-1}
            className="min-h-0 min-w-0 flex-1 overflow-y-auto outline-none"
          >
            <div className="box-content max-w-2xl px-5 pt-6 pb-16 @2xl:px-8">
              <ScreenBoundary>
                <Page />
              </ScreenBoundary>
            </div>
          </div>
        </div>
      </div>
    </Screen>
  );
}

const Sections = ({ shown }: { shown: SettingsSectionId }) => (
  <nav
    aria-label="Settings"
    className="max-h-2/5 shrink-0 overflow-y-auto border-border-subtle border-b px-3 py-2 @2xl:max-h-none @2xl:w-52 @2xl:border-r @2xl:border-b-0 @2xl:py-4"
  >
    <ul className="flex flex-wrap gap-px @2xl:flex-col">
      {SETTINGS_SECTIONS.map(({ id, title, icon: Icon }) => (
        <li key={id}>
          <a
            href={hrefTo(`/settings/${id}`)}
            aria-current={id === shown ? "page" : undefined}
            className={cx(
              "flex h-8 items-center gap-2.5 rounded-md px-2 text-text-secondary transition-colors hover:bg-surface-2 hover:text-text-primary",
              id === shown && "bg-surface-2 font-medium text-text-primary!",
            )}
          >
            <Icon aria-hidden className="hidden size-4 shrink-0 text-text-tertiary @2xl:block" />
            {title}
          </a>
        </li>
      ))}
    </ul>
  </nav>
);
