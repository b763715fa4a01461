/*
 * Keeps the members of a project in whichever of two tables the vault has, and reads them back
 * with a name to show. Every statement asks for the table's name as it is built, so nothing here
 * depends on whether the vault has been upgraded. Reading takes two steps: the rows are fetched
 * first, then the names of datastores, blocks and searches are gathered into one map, which is
 * joined to the rows in memory by a key of type and id. No state is held between calls.
 */
import type {
  ProjectMemberResponse,
  ProjectMemberType,
} from "../../../../../shared/projects/project-record.ts";
import type { ProjectMemberRequest } from "../../../../../shared/projects/project-requests.ts";
import { parseRecord } from "../../../../../shared/values.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { hasTable } from "../../../database/migration/table-changes.ts";
import { withReadableContent } from "../../../database/vault/readable-content.ts";
import { beginningToRead } from "../../../libs/beginning-of.ts";

type Member = Omit<ProjectMemberRequest, "vaultId">;

interface MemberRow {
  readonly project_id: number;
  readonly member_type: string;
  readonly member_id: string;
  readonly added_at: number;
  readonly metadata: string | null;
}

const SHOWN_CHARACTERS = 80;

export function insertMember(
  vault: QueryConnection,
  { projectId, memberType, memberId, metadata }: Member,
): void {
  // Adding a member twice is no error: the first row stays, with its old added_at and metadata.
  vault.run(
    `INSERT INTO ${findMemberTable(vault)} (project_id, member_type, member_id, added_at, metadata)
     VALUES (?, ?, ?, ?, ?) ON CONFLICT (project_id, member_type, member_id) DO NOTHING`,
    projectId,
    memberType,
    memberId,
    Date.now(),
    metadata ? JSON.stringify(metadata) : null,
  );
}

export function deleteMember(
  vault: QueryConnection,
  { projectId, memberType, memberId }: Omit<Member, "metadata">,
): void {
  vault.run(
    `DELETE FROM ${findMemberTable(vault)} WHERE project_id = ? AND member_type = ? AND member_id = ?`,
    projectId,
    memberType,
    memberId,
  );
}

export function deleteAllMembers(vault: QueryConnection, projectId: number): void {
  vault.run(`DELETE FROM ${findMemberTable(vault)} WHERE project_id = ?`, projectId);
}

export function countMembers(vault: QueryConnection, projectId: number): number {
  const sql = `SELECT count(*) AS count FROM ${findMemberTable(vault)} WHERE project_id = ?`;
  // An aggregate without GROUP BY yields one row even when nothing matches, so a project without
  // members gives 0 and the assertion holds.
  return vault.get<{ count: number }>(sql, projectId)!.count;
}

export function readMembers(
  vault: QueryConnection,
  projectId: number,
  memberType?: ProjectMemberType,
): ProjectMemberResponse[] {
  // A missing type is bound as null, which makes the first half of the condition true for every
  // row.
  const rows = vault.all<MemberRow>(
    `SELECT * FROM ${findMemberTable(vault)} WHERE project_id = :projectId AND (:memberType IS NULL OR member_type = :memberType)`,
    { projectId, memberType: memberType ?? null },
  );
  const names = resolveDisplayNames(vault, rows);
  return rows.map((row) => {
    const displayName = names.get(keyOf(row.member_type, row.member_id));
    // The displayName property is left out altogether, rather than set to undefined, when no name
    // was found.
    return {
      projectId: row.project_id,
      memberType: row.member_type,
      memberId: row.member_id,
      addedAt: row.added_at,
      metadata: parseRecord(row.metadata) ?? null,
      ...(displayName !== undefined && { displayName }),
    };
  });
}

// Rules have taken over from members, and the upgrade of old vaults has put their table aside.
function findMemberTable(vault: QueryConnection): string {
  return hasTable(vault, "project_member") ? "project_member" : "project_member_deprecated";
}

function resolveDisplayNames(vault: QueryConnection, rows: readonly MemberRow[]): Map<string, string> {
  // All ids travel as one JSON array, so the statements keep a single parameter however many
  // members there are. With none of a type, json_each has no rows and nothing is found.
  const idsOf = (type: ProjectMemberType) =>
    JSON.stringify(rows.filter((row) => row.member_type === type).map((row) => row.member_id));
  // Member ids are text while datastores are numbered: "12" is cast to 12 for the lookup, and
  // String(id) turns it back for the key "datastore:12".
  const datastores = vault.all<{ id: number; name: string }>(
    `SELECT _id AS id, name FROM datastore
     WHERE _id IN (SELECT CAST(value AS INTEGER) FROM json_each(?))`,
    idsOf("datastore"),
  );
  const blocks = vault.all<{ _id: number; id: string; content: string }>(
    `SELECT _id, source_uid AS id, substr(content, 1, ${SHOWN_CHARACTERS}) AS content FROM block
     WHERE source_uid IN (SELECT value FROM json_each(?))`,
    idsOf("block"),
  );
  const named = withReadableContent(vault.raw, blocks, { mostCharacters: SHOWN_CHARACTERS, isLine: true });
  const searches = rows.filter((row) => row.member_type === "search");
  return new Map([
    ...datastores.map(({ id, name }) => [keyOf("datastore", String(id)), name] as const),
    ...named.map(
      ({ id, content }) =>
        [keyOf("block", id), beginningToRead(content, SHOWN_CHARACTERS) || "Empty block"] as const,
    ),
    ...searches.map((row) => [keyOf("search", row.member_id), nameSearch(row)] as const),
  ]);
}

function nameSearch({ metadata }: MemberRow): string {
  // An empty query counts as missing too, hence || and not ??.
  return String(parseRecord(metadata)?.query || "Untitled Search");
}

function keyOf(memberType: string, memberId: string): string {
  // The type is part of the key because a datastore and a block may have the same id.
  return `${memberType}:${memberId}`;
}
