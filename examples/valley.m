function mpc = valley
% A valley with two power stations, its evening in winter. Made up for these examples.
mpc.version = '2';
mpc.baseMVA = 100;

%	bus	type	Pd	Qd	Gs	Bs	area	Vm	Va	baseKV	zone	Vmax	Vmin
mpc.bus = [
	1	3	0	0	0	0	1	1.02	0	110	1	1.1	0.9;
	2	2	20	6	0	0	1	1.02	0	110	1	1.1	0.9;
	3	1	55	15	0	0	1	1	0	110	1	1.1	0.9;
	4	1	35	10	0	8	1	1	0	110	1	1.1	0.9;
];

%	bus	Pg	Qg	Qmax	Qmin	Vg	mBase	status	Pmax	Pmin
mpc.gen = [
	1	70	0	60	-60	1.02	120	1	120	0;
	2	40	0	40	-40	1.02	80	1	80	0;
];

%	fbus	tbus	r	x	b	rateA	rateB	rateC	ratio	angle	status	angmin	angmax
mpc.branch = [
	1	2	0.01	0.06	0.01	60	60	60	0	0	1	-360	360;
	1	3	0.01	0.06	0.01	50	50	50	0	0	1	-360	360;
	2	3	0.02	0.08	0.01	60	60	60	0	0	1	-360	360;
	3	4	0.02	0.08	0.01	60	60	60	0	0	1	-360	360;
];

%	2	startup	shutdown	n	c1	c0
mpc.gencost = [
	2	0	0	2	40	0;
	2	0	0	2	75	0;
];

mpc.bus_name = {
	'Dam';
	'Gasworks';
	'Town';
	'Village';
};
