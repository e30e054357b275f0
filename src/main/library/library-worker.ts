import { serveTasks } from '../worker-process';
import { libraryTasks } from './library-tasks';

serveTasks(libraryTasks);
