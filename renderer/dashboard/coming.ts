/** The contact count, whose area is still being built. Leaves when the contract serves it. */
import { contract } from "../../bridge/contract/index.ts";
import { apiClient } from "../app/api/client.ts";

export const countContacts = () =>
  (apiClient.contacts as unknown as { count(): Promise<number> }).count();

export const countsContacts: boolean = contract.contacts.count.served;
