import { rmSync } from 'node:fs';
import { renameOver } from '../../tools/files/atomic-file.ts';
import { createDatabase } from './engine/database.ts';
import { dropSpareDatabases } from './engine/tidy-tables.ts';
import { migrate } from './migrations/migrate.ts';
import { preparedDatabase } from './open-database.ts';

// Makes what a new installation begins with; see `openDatabase`.
const draft = `${preparedDatabase}.new`;
rmSync(draft, { recursive: true, force: true });
const database = await createDatabase({ databaseClient: 'embedded', embeddedDbPath: draft });
await migrate(database);
await dropSpareDatabases(database);
await database.close();
rmSync(preparedDatabase, { recursive: true, force: true });
await renameOver(draft, preparedDatabase);
