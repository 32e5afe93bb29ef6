/** The addresses of contacts and companies have the same operations. */
import { companyAddresses } from "../../../bridge/contract/companies.ts";
import { contactAddresses } from "../../../bridge/contract/contacts.ts";
import type { addressGroup } from "../../../bridge/contract/records.ts";
import {
  ADDRESS_FIELDS,
  type Address,
  type AddressesReply,
  type AddressFields,
} from "../../../domain/api/records.ts";
import { cloudDb } from "../../account/cloud-db.ts";
import { type WorkerOptions, workerApi } from "../../account/worker-api.ts";
import { definedFields } from "../defined-fields.ts";
import { type Endpoint, serve } from "../endpoint.ts";

export function registerAddressesHandlers(endpoint: Endpoint): void {
  registerAddressGroup(endpoint, contactAddresses, "contacts", "contact");
  registerAddressGroup(endpoint, companyAddresses, "companies", "company");
}

function registerAddressGroup(
  endpoint: Endpoint,
  group: ReturnType<typeof addressGroup>,
  owners: string,
  owner: "contact" | "company",
): void {
  const table = `${owner}_addresses`;
  const editable = (fields: AddressFields) => definedFields(fields, ADDRESS_FIELDS);

  async function requestAddresses(
    recordId: string,
    options: WorkerOptions,
    id?: string,
  ): Promise<Address[]> {
    const path = `/${owners}/${encodeURIComponent(recordId)}/addresses`;
    const addressPath = id ? `/${encodeURIComponent(id)}` : "";
    return (await workerApi<AddressesReply>(path + addressPath, options)).addresses;
  }

  /** Null if the address no longer exists. */
  async function ownerOf(id: string): Promise<string | null> {
    const [address] = await cloudDb.select<Address>(table, { where: { id }, limit: 1 });
    return address?.[`${owner}_id`] ?? null;
  }

  serve(
    endpoint,
    group,
    {
      list: (recordId) =>
        cloudDb.select<Address>(table, {
          where: { [`${owner}_id`]: recordId },
          orderBy: "is_primary DESC, created_at",
        }),
      async create(recordId, fields) {
        const body = { label: "Other", ...editable(fields) };
        const addresses = await requestAddresses(recordId, { method: "POST", body });
        const newest = addresses
          .map((address) => address.created_at)
          .sort()
          .at(-1);
        return addresses.find((address) => address.created_at === newest) ?? null;
      },
      async update(id, fields) {
        const recordId = await ownerOf(id);
        if (!recordId) return null;
        const body = { ...editable(fields), before: editable(fields.before) };
        const addresses = await requestAddresses(recordId, { method: "PATCH", body }, id);
        return addresses.find((address) => address.id === id) ?? null;
      },
      async makePrimary(id) {
        const recordId = await ownerOf(id);
        if (!recordId) return null;
        return requestAddresses(recordId, { method: "PATCH", body: { is_primary: 1 } }, id);
      },
      async delete(id) {
        const recordId = await ownerOf(id);
        if (recordId) await requestAddresses(recordId, { method: "DELETE" }, id);
        return { ok: true };
      },
    },
    { logFailures: false },
  );
}
