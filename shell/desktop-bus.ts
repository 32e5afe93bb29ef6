/** D-Bus, by which the programs of a Linux desktop communicate. */
import { existsSync } from "node:fs";
import type { Message, MessageBus, interface as members } from "dbus-next";

export interface DesktopBus {
  /** Rejects if no program with that name answers. */
  call(to: Address, member: string, signature: string, body: unknown[]): Promise<unknown[]>;
  /** Returns a function that stops listening. */
  onSignal(
    from: Omit<Address, "name">,
    member: string,
    listener: (body: unknown[]) => void,
  ): () => void;
  /** Offers an object to other programs. `values` contains its properties and methods. */
  offer(path: string, name: string, members: Members, values: object): void;
  variant(signature: string, value: unknown): unknown;
  readonly ownName: string;
  close(): void;
}

interface Address {
  name: string;
  path: string;
  interface: string;
}

type Members = Parameters<typeof members.Interface.configureMembers>[0];

/** Returns null if there is no bus. */
export async function connectDesktopBus(): Promise<DesktopBus | null> {
  const usual = `/run/user/${process.getuid?.()}/bus`;
  const address =
    process.env.DBUS_SESSION_BUS_ADDRESS || (existsSync(usual) ? `unix:path=${usual}` : null);
  if (process.platform !== "linux" || !address) return null;
  const dbus = (await import("dbus-next")).default;
  try {
    const bus = dbus.sessionBus({ busAddress: address });
    await new Promise<void>((resolve, reject) => {
      bus.once("connect", resolve);
      bus.on("error", reject);
    });
    return offerBus(dbus, bus);
  } catch {
    return null;
  }
}

function offerBus(dbus: typeof import("dbus-next"), bus: MessageBus): DesktopBus {
  const { Variant } = dbus;
  const call: DesktopBus["call"] = async (to, member, signature, body) => {
    const { name: destination, ...rest } = to;
    const message = new dbus.Message({ destination, ...rest, member, signature, body });
    return (await bus.call(message))?.body ?? [];
  };
  return {
    ownName: (bus as MessageBus & { name: string }).name,
    call,
    onSignal({ path, interface: from }, member, listener) {
      const rule = `type='signal',path='${path}',interface='${from}',member='${member}'`;
      const driver = "org.freedesktop.DBus";
      const to = { name: driver, path: "/org/freedesktop/DBus", interface: driver };
      call(to, "AddMatch", "s", [rule]).catch(() => {});
      const onMessage = (message: Message) => {
        const { type, path: sentBy, interface: sentFrom } = message;
        if (type !== dbus.MessageType.SIGNAL || message.member !== member) return;
        if (sentBy === path && sentFrom === from) listener(message.body);
      };
      bus.on("message", onMessage);
      return () => {
        bus.off("message", onMessage);
        call(to, "RemoveMatch", "s", [rule]).catch(() => {});
      };
    },
    offer(path, name, described, values) {
      // The library reads the members from the class of the object.
      const Offered = class extends dbus.interface.Interface {};
      Object.assign(Offered.prototype, values);
      Offered.configureMembers(described);
      bus.export(path, new Offered(name));
    },
    variant: (signature, value) => new Variant(signature, value),
    close: () => bus.disconnect(),
  };
}
