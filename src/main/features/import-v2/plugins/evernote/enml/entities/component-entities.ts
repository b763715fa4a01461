/*
 * Turns the attachments and tasks in a block into component entities. A walk over the block's own
 * nodes looks up each attachment by its hash, first among the files already stored and then among
 * the resources of the note, and the two kinds of description meet in one shared builder. Tasks
 * take a separate path, with their dates brought to ISO form.
 */
import { resourceUriOf } from "../../../../packages/resource-file-name.ts";
import type { ComponentEntity } from "../../../../parsing/component-entity.ts";
import { withoutAbsent } from "../../../../parsing/without-absent.ts";
import { EntityType } from "../../../../shared/vocabulary/entity-type.ts";
import { generateComponentId } from "../../../../shared/vocabulary/generate-component-id.ts";
import { inferMediaType } from "../../../../shared/vocabulary/infer-media-type.ts";
import { getExtension } from "../../enex/attachment-names.ts";
import type { EnexAttachment, EnexTask } from "../../enex/enex-note.ts";
import type { WrittenResource } from "../../enex/resource-writer.ts";
import type { ResourceMap } from "../../notes/link-resources.ts";
import { readEnexTime } from "../../notes/read-enex-time.ts";
import type { DetectedBlock } from "../blocks/detected-block.ts";
import { childrenOf, type EnmlNode, type EnTaskItem } from "../enml-node.ts";

/** By the MD5 of their bytes. */
export type WrittenResources = ReadonlyMap<string, WrittenResource>;

const PLATFORM = "evernote";
/**
 * Of the note-level id of a task, which becomes part of its component id.
 */
const SHORT_ID_LENGTH = 8;

/** The files and tasks of a block. Those of blocks in it are theirs: a picture would be shown twice. */
export function extractInlineComponents(
  { node, childBlockBoundaries }: Pick<DetectedBlock, "node" | "childBlockBoundaries">,
  resources: ResourceMap,
  writtenResources: WrittenResources,
): ComponentEntity[] {
  const components: ComponentEntity[] = [];
  const countsByKind = new Map<string, number>();
  // The index counts within a kind, since the id is made from it and the entity type. An image, a
  // PDF and a second image get 0, 0 and 1.
  const nextIndex = (mimeType: string): number => {
    const [, kind = "file"] = /^(image|video|audio)\//i.exec(mimeType) ?? [];
    const index = countsByKind.get(kind) ?? 0;
    countsByKind.set(kind, index + 1);
    return index;
  };
  const visit = (current: EnmlNode): void => {
    if (current.type === "enMedia") {
      // Both maps are asked in lower case. A hash that neither knows gives no component and uses
      // up no index.
      const hash = current.attributes.hash.toLowerCase();
      const written = writtenResources.get(hash);
      const resource = resources.get(hash);
      if (written) {
        const index = nextIndex(written.mimeType);
        // Another note may know the same file by another name.
        components.push(createMediaComponentEntity(written, undefined, index, resource?.data.fileName));
      } else if (resource) {
        components.push(createResourceComponentEntity(resource, undefined, nextIndex(resource.data.mime)));
      }
    } else if (current.type === "enTaskGroup") {
      components.push(...current.children.map(createTaskComponentEntity));
    }
    // Child blocks are left out here, as each is handed to this function on its own.
    for (const child of childrenOf(current)) if (!childBlockBoundaries.has(child)) visit(child);
  };
  visit(node);
  return components;
}

/** An attachment that is stored. */
export function createMediaComponentEntity(
  { filename: storedName, mimeType, byteSize, sha256, md5Hash, dimensions, guid }: WrittenResource,
  relationship = "inline_media",
  index = 0,
  filename = storedName,
): ComponentEntity {
  // The address is built from the stored name even when the note shows another file name, because
  // it has to lead to the stored file.
  const resource_uri = resourceUriOf(sha256, storedName);
  return createFileComponent(mimeType, relationship, index, {
    platform: PLATFORM,
    filename,
    mime_type: mimeType,
    size_bytes: byteSize,
    resource_uri,
    sha256,
    md5_hash: md5Hash,
    location: { type: "embedded", uri: resource_uri, scheme: "res" },
    ...dimensions,
    evernote_resource_guid: guid,
  });
}

/** An attachment of which only the note tells. */
export function createResourceComponentEntity(
  { type, data }: EnexAttachment,
  relationship = "inline_media",
  index = 0,
): ComponentEntity {
  const { mime, size, hash, width, height, duration, recognition, attributes = {} } = data;
  const { latitude, longitude, altitude } = attributes;
  // A resource without a name gets one from its type, so the entity has a file name in either
  // case.
  const filename = data.fileName ?? `resource.${getExtension(mime)}`;
  // Optional values are passed on even when undefined, since createFileComponent sends them
  // through withoutAbsent. Width and height count only as a pair and not when zero. Coordinates
  // are compared with undefined instead, because 0 is a valid latitude or longitude.
  return createFileComponent(mime, relationship, index, {
    platform: PLATFORM,
    filename,
    mime_type: mime,
    size_bytes: size,
    md5_hash: hash,
    ...(type === "enexResourceRef" && { file_path: data.filePath, streaming_mode: true }),
    ...(width && height && { width, height }),
    duration_ms: duration,
    camera_make: attributes.cameraMake,
    camera_model: attributes.cameraModel,
    ...(latitude !== undefined && longitude !== undefined && { latitude, longitude, altitude }),
    capture_timestamp: attributes.timestamp,
    source_url: attributes.sourceUrl,
    attributes_filename: attributes.fileName === data.fileName ? undefined : attributes.fileName,
    recognition_xml: recognition,
  });
}

function createFileComponent(
  mimeType: string,
  relationship: string,
  index: number,
  properties: Readonly<Record<string, unknown>>,
): ComponentEntity {
  const entityType = inferMediaType(mimeType);
  return {
    component_id: generateComponentId(index, entityType),
    entity_type: entityType,
    entity_subtype: "generic",
    entity_properties: withoutAbsent(properties),
    relationship,
    placement: "inline",
    role: "media",
    source: "metadata",
  };
}

export function createTaskComponentEntity(
  { attributes, taskData }: EnTaskItem,
  index: number,
): ComponentEntity {
  // The checkbox decides the status. The status in the task's own data is kept beside it as
  // task_status and doesn't overwrite it.
  const status = attributes.checked ? "completed" : "pending";
  // The id uses the first eight characters of the note-level id: "0123456789" gives
  // "task-01234567". If that id is missing or empty, the position in the group takes its place, as
  // in "task-1".
  return {
    component_id: `task-${taskData?.noteLevelID?.slice(0, SHORT_ID_LENGTH) || index}`,
    entity_type: EntityType.Task,
    entity_subtype: PLATFORM,
    entity_properties: {
      platform: PLATFORM,
      status,
      index,
      ...(taskData && describeTask(taskData)),
    } as object,
    relationship: "embedded",
    source: "metadata",
  };
}

function describeTask(task: EnexTask): Record<string, unknown> {
  const { dueDate, recurrence } = task;
  // Times that can't be read are dropped from the list. If none is left, the task gets no
  // reminders at all.
  const reminders = task.reminders?.flatMap((time) => toISO8601(time) ?? []);
  // Time zone and display option belong to the due date and are told only with it, just as the
  // repeat rule is told only with a recurrence.
  return withoutAbsent({
    title: task.title,
    created_at: toISO8601(task.created),
    updated_at: toISO8601(task.updated),
    task_status: task.taskStatus,
    task_flag: task.taskFlag,
    sort_weight: task.sortWeight,
    note_level_id: task.noteLevelID,
    ...(dueDate && {
      due_date: toISO8601(dueDate),
      due_date_ui_option: task.dueDateUIOption,
      time_zone: task.timeZone,
    }),
    ...(reminders?.length && { reminders }),
    ...(recurrence && { recurrence, repeat_after_completion: task.repeatAfterCompletion }),
    status_updated: toISO8601(task.statusUpdated),
    creator: task.creator,
    last_editor: task.lastEditor,
  });
}

/** Undefined for a time that is missing or can't be read. */
export const toISO8601 = (time: string | undefined): string | undefined => readEnexTime(time)?.toISOString();
