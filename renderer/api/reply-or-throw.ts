interface Refused {
  ok: false;
  message: string;
  code?: string;
  present?: object;
}

/** Returns the reply of an operation, or throws its error if the reply is a refusal. */
export async function replyOrThrow<Reply extends { ok: true } | Refused>(
  reply: Promise<Reply>,
): Promise<Extract<Reply, { ok: true }>> {
  const result = await reply;
  if (result.ok) return result as Extract<Reply, { ok: true }>;
  const { message, code, present } = result as Refused;
  throw Object.assign(new Error(message), { code, present });
}
