import type { Channel, Connection } from './channel';

/** The open sockets, by person. */
export class Connections {
  private readonly byPerson = new Map<string, Set<Connection>>();

  /** Gives back the function that takes it out again. */
  add(connection: Connection) {
    const { userId } = connection.caller;
    const own = this.byPerson.get(userId) ?? new Set();
    this.byPerson.set(userId, own.add(connection));
    return () => {
      own.delete(connection);
      if (!own.size && this.byPerson.get(userId) === own) this.byPerson.delete(userId);
    };
  }

  of(userId: string): Connection[] {
    return [...(this.byPerson.get(userId) ?? [])];
  }

  all(): Connection[] {
    return [...this.byPerson.values()].flatMap((own) => [...own]);
  }

  /** A person's channels on one topic, one for each socket that joined it. */
  channels(userId: string, topic: string): Channel[] {
    return this.of(userId).flatMap((connection) => connection.channels.get(topic) ?? []);
  }
}
