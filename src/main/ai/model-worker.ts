import { serveTasks } from '../worker-process';
import { modelTasks } from './model-tasks';

serveTasks(modelTasks);
