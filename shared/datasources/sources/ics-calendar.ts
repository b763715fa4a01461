import type { ImportableDatasource } from "../datasource-descriptor.ts";

export const ICS_CALENDAR: ImportableDatasource = {
  id: "ics-calendar",
  name: "Calendar",
  icon: "calendar",
  entry: ["event", "events"],
  aliases: ["ics", "calendar"],
  textFormat: "plain",
  importer: {
    name: "ICS",
    supportedTypes: ["ics"],
    supportsDirectory: false,
    supportsMultipleFiles: true,
    isInParts: true,
    guide: {
      brings: "Your events with their places, notes, guests and files",
      steps: [
        "Google Calendar: open Settings, then Import & export, and choose Export.",
        "Apple Calendar: select a calendar, then choose File, Export and Export. Outlook can save a calendar as an iCalendar file, too.",
        "Choose what you get, as it is. Of several files, each becomes a calendar of its own.",
      ],
    },
    manifest: {
      version: "4.0.0",
      capabilities: ["events", "resources", "source-archive"],
      metadataDomainType: "event",
      metadataSchemaVersion: "1.0.0",
      schemaCompatibility: [">=1.0.0 <3.0.0"],
      archivePolicy: "full",
    },
  },
};
