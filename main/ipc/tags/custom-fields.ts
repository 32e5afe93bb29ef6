import { type CustomField, customFields, type FieldValues } from "../../../bridge/contract/tags.ts";
import {
  type CustomFieldRecord,
  type CustomFieldReply,
  type CustomFieldsReply,
  FIELD_TYPES,
  type FieldEntity,
} from "../../../domain/api/tags.ts";
import { WorkerApiError, workerApi } from "../../account/worker-api.ts";
import { type Endpoint, serve } from "../endpoint.ts";

/** The path of each kind of record. */
const CUSTOM_FIELD_ENTITIES = new Map<string, string>([
  ["contact", "contacts"],
  ["company", "companies"],
  ["deal", "deals"],
] satisfies [FieldEntity, string][]);

const fieldPath = (id: string) => `/custom-fields/${encodeURIComponent(id)}`;

function toCustomField(field: CustomFieldRecord): CustomField {
  return {
    id: field.id,
    entity: field.entity_type,
    label: field.name,
    field_key: field.field_key,
    field_type: FIELD_TYPES.includes(field.type) ? field.type : "text",
    options: field.options ? JSON.stringify(field.options) : null,
    position: Number(field.position ?? 0),
    created_at: field.created_at,
  };
}

async function listFields(entity?: string): Promise<CustomField[]> {
  const reply = await workerApi<CustomFieldsReply>("/custom-fields", {
    query: { entity_type: entity },
  });
  return (reply.custom_fields ?? []).map(toCustomField);
}

function requireLabel(label: string | undefined): string {
  const text = (label ?? "").trim();
  if (!text) throw new Error("Label is required.");
  return text;
}

export function registerCustomFieldsHandlers(endpoint: Endpoint): void {
  serve(endpoint, customFields, {
    list: async (entity) => (CUSTOM_FIELD_ENTITIES.has(entity) ? listFields(entity) : []),
    listAll: () => listFields(),
    async create(input) {
      const { entity, field_type, label, options } = input;
      if (!CUSTOM_FIELD_ENTITIES.has(entity)) throw new Error("Invalid entity.");
      if (!FIELD_TYPES.includes(field_type)) throw new Error("Invalid field type.");
      const name = requireLabel(label);
      const last = Math.max(0, ...(await listFields(entity)).map((field) => field.position));
      const reply = await workerApi<CustomFieldReply>("/custom-fields", {
        method: "POST",
        userInput: input,
        body: {
          name,
          entity_type: entity,
          type: field_type,
          position: last + 1,
          ...(options ? { options } : {}),
        },
      });
      return toCustomField(reply.custom_field);
    },
    async update(id, { label, options, before }, follows = []) {
      const body = {
        ...(typeof label === "string" ? { name: requireLabel(label) } : {}),
        ...(Array.isArray(options) ? { options } : {}),
      };
      if (Object.keys(body).length === 0) {
        return (await listFields()).find((field) => field.id === id) ?? null;
      }
      const reply = await workerApi<CustomFieldReply>(fieldPath(id), {
        method: "PATCH",
        body: {
          ...body,
          before: { name: before.label, options: before.options },
          ...(follows.length > 0 && { follows }),
        },
      }).catch(throwWithLabel);
      return toCustomField(reply.custom_field);
    },
    async reorder(ids) {
      const positions = new Map((await listFields()).map((field) => [field.id, field.position]));
      for (const [i, id] of ids.entries()) {
        if (positions.get(id) === i + 1) continue;
        await workerApi(fieldPath(id), { method: "PATCH", body: { position: i + 1 } });
      }
    },
    async setValues(entity, recordId, values, before) {
      const path = CUSTOM_FIELD_ENTITIES.get(entity);
      if (!path) throw new Error("Invalid entity.");
      if (!recordId) throw new Error("Record ID required.");
      const custom_fields = textsOf(values);
      if (Object.keys(custom_fields).length > 0) {
        await workerApi(`/${path}/${encodeURIComponent(recordId)}`, {
          method: "PATCH",
          body: { custom_fields, before: before && { custom_fields: textsOf(before) } },
        });
      }
      return custom_fields;
    },
  });
}

/** The service calls the label `name`, but the page needs `label` in the error. */
function throwWithLabel(failure: unknown): never {
  if (!(failure instanceof WorkerApiError)) throw failure;
  const { status, code, message, body } = failure;
  const { name, ...others } = Object(Object(body).present);
  if (name === undefined) throw failure;
  throw new WorkerApiError(status, code, message, { present: { label: name, ...others } });
}

/** An empty text clears a value. */
function textsOf(values: FieldValues): Record<string, string> {
  return Object.fromEntries(
    Object.entries(values).map(([key, value]) => [key, String(value ?? "")]),
  );
}
